/*
 * Checks when the shell of the last viewed session is started ahead of the window. Each case
 * writes the records into a store, tries a start without a known terminal size, keeps the size and
 * tries again. The cases share one folder and one config file, so each sets anew what it depends
 * on.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { AppSettings } from '../../shared/records/settings'
import type { TerminalSession } from '../../shared/records/workspaces'
import { openStore, storedSettings } from '../records/store'
import { FirstTerminal } from './first-terminal'
import { SessionTabs } from './session-tabs'

const folder = mkdtempSync(join(tmpdir(), 'first-terminal-'))
afterAll(() => rmSync(folder, { recursive: true }))

const SIZE = { cols: 120, rows: 40 }

// The first case meets all conditions. The others each break one of them.
test.each<[what: string, starts: boolean, session: Partial<TerminalSession>, settings: Partial<AppSettings>]>(
  [
    ['the session that was viewed last', true, {}, {}],
    ['a session on another machine', false, { remote: { host: 'box' } }, {}],
    ['a session whose folder is gone', false, { cwd: join(folder, 'gone') }, {}],
    ['a session that no tab brings back', false, {}, { showSessionTabs: false }],
  ],
)('%s gets its shell ahead of the window: %s', async (_, starts, session, settings) => {
  const store = openStore(join(folder, 'config.json'), folder)
  const viewed: TerminalSession = { id: 'viewed', name: 'Main', cwd: folder, type: 'regular', ...session }
  store.set('workspaces', [{ id: 'w', name: 'w', path: folder, createdAt: 1, sessions: [viewed] }])
  // The order matters: settings left by an earlier case are overridden by the default here, and
  // that by the case's own.
  store.set('settings', {
    ...storedSettings(store),
    showSessionTabs: true,
    ...settings,
    defaultShell: 'bash',
  })
  store.set('sessionTabs', { ids: ['viewed'], activeId: 'viewed', previewIds: [] })
  // An earlier case may have kept a size, with which the first start below would already attach.
  store.set('firstTerminalSize', undefined)
  const terminals = { attachAhead: vi.fn(), getSize: () => SIZE }
  const first = new FirstTerminal(store, new SessionTabs(store), terminals)

  // Its size isn't known yet.
  await first.start()
  expect(terminals.attachAhead).not.toHaveBeenCalled()
  first.keepSize()
  await first.start()
  expect(terminals.attachAhead.mock.calls).toEqual(starts ? [['viewed', folder, SIZE, 'bash']] : [])
})
