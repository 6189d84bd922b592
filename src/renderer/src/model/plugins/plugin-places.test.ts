/*
 * Checks that plugin panels, as tabs and as panes, follow the state of their plugins. The
 * followers are started once, and each test then writes plugin states into the store, which runs
 * them at once, and reads the model.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { PluginOverviewRow, PluginState } from '../../../../shared/plugins/plugins'
import { changeModel, readModel } from '../model'
import { duringLoss } from '../session-view/input-focus'
import { openPageTab } from '../tabs/page-tabs'
import { openTestWindow, testWorkspace } from '../test-window'
import {
  closePluginPane,
  followPlugins,
  holdForRestart,
  moveTabBeside,
  openPanelBeside,
} from './plugin-places'
import { usePlugins } from './plugins'

vi.mock('../session-view/input-focus')
// A bare mock would not run the function it is given, and the followers close tabs and panes
// inside it.
vi.mocked(duringLoss).mockImplementation(change => change())

/**
 * The overview request gives back what the store holds already, so a refresh does not disturb the
 * states a test has set.
 */
const answers = { pluginsOverview: () => usePlugins.getState(), onPluginsChanged: () => {} }
beforeAll(() => {
  openTestWindow(answers)
  followPlugins()
})
beforeEach(() => {
  openTestWindow(answers)
  changeModel({ workspaces: [testWorkspace('w', ['a'])], activeWorkspaceId: 'w', activeSessionId: 'a' })
  tell({ notes: 'running', clock: 'ready' })
})
afterEach(() => vi.unstubAllGlobals())

/** What the main process says of the plugins. */
function tell(states: Record<string, PluginState>, enabled = true): void {
  const plugins = Object.entries(states).map(
    ([id, state]) => ({ id, state, panel: { title: id } }) as PluginOverviewRow,
  )
  usePlugins.setState({ enabled, plugins }, true)
}

const panes = () => readModel().splitLayout?.sessionIds.length ?? 0
const tabs = () => readModel().pageTabs.map(({ pluginId }) => pluginId)

test('a panel goes with its plugin, and what stands before it stays', () => {
  openPageTab('notes', 'Notes')
  openPageTab('clock', 'Clock')
  openPanelBeside('notes', 'Notes')
  openPageTab('app:plugins', 'Plugins')
  expect(panes()).toBe(2)
  tell({ notes: 'off', clock: 'ready' })
  expect(readModel()).toMatchObject({ splitLayout: null, activeSessionId: 'a', activePageId: 'app:plugins' })
  expect(tabs()).toEqual(['clock', 'app:plugins'])
  // With plugins switched off as a whole, even a ready one loses its tab. The app's own page
  // stays.
  tell({ clock: 'ready' }, false)
  expect(tabs()).toEqual(['app:plugins'])
})

test('a pane whose restart has failed stays to say why, until it is closed', () => {
  openPanelBeside('notes', 'Notes')
  holdForRestart('notes', 'start')
  tell({ notes: 'broken' })
  holdForRestart('notes', 'failed')
  expect(panes()).toBe(2)
  // It succeeds, and the window hears of that before it knows the plugin's new state.
  holdForRestart('notes', 'start')
  // Success ends the hold while the store still says 'broken'. The pane survives because the hold
  // alone does not start a check; the next one comes with the new state.
  holdForRestart('notes', 'ok')
  expect(panes()).toBe(2)
  tell({ notes: 'running' })
  expect(panes()).toBe(2)

  holdForRestart('notes', 'failed')
  // Closing the pane also ends the hold, so the pane opened next goes as soon as its plugin
  // breaks.
  closePluginPane(readModel().splitLayout!.sessionIds[1]!, 'notes')
  openPanelBeside('notes', 'Notes')
  tell({ notes: 'broken' })
  expect(panes()).toBe(0)
})

test('a page moves beside the session as long as there is room', () => {
  // Three panels and the session make four panes, which fills the split. The move then fails and
  // leaves the tab where it was.
  for (let count = 0; count < 3; count++) openPanelBeside('clock', 'Clock')
  openPageTab('notes', 'Notes')
  moveTabBeside('notes', 'Notes')
  expect(tabs()).toEqual(['notes'])
  closePluginPane(readModel().splitLayout!.sessionIds[3]!, 'clock')
  moveTabBeside('notes', 'Notes')
  expect([tabs(), panes(), readModel().activePageId]).toEqual([[], 4, null])
})
