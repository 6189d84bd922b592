import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { handleRemoveSession } from '../ending/end-sessions'
import { changeModel, readModel } from '../model'
import { handleSelect } from '../select-session'
import { removeFromSplit } from '../split/split'
import { openTestWindow, testWorkspace } from '../test-window'
import { arrangePageTabs, closePageTab, followPageTabs, openPageTab } from './page-tabs'
import { keepTab, moveTab, restoreSessionTabs, useSessionTabState } from './session-tabs'
import { handleCloseTab, handleCloseTabs, handleStepTab, handleTabShortcut } from './tab-actions'

vi.mock('../session-view/input-focus')

beforeEach(() => {
  // Requests without an answer reject, so the ones these tests cause are listed, even where the
  // result doesn't matter.
  openTestWindow({
    setSessionTabs: () => undefined,
    getSessionRelations: () => [],
    hasRunningProcess: () => false,
    killTerminal: () => undefined,
    removeSession: () => true,
  })
  // The sessions must be there before the tabs are restored, or `b` couldn't be found and shown.
  changeModel({ workspaces: [testWorkspace('w', ['a', 'b', 'c', 'd'])], activeWorkspaceId: 'w' })
  restoreSessionTabs({ ids: ['a', 'b', 'c'], activeId: 'b', previewIds: [] })
})
afterEach(() => vi.unstubAllGlobals())

const select = (id: string) => handleSelect({ id: 'w' }, { id })
const tabs = () => useSessionTabState.getState().ids.join(' ')
const split = (...sessionIds: string[]) =>
  changeModel({ splitLayout: { sessionIds }, activeSplitIndex: 0, activeSessionId: null })

/** The panes, the session on screen, or the page in front of either. */
const screen = () => {
  const { activePageId, splitLayout, activeSessionId } = readModel()
  // The order counts: a page covers the panes, and a split leaves no single session. Null means
  // that nothing is on screen.
  return activePageId ?? splitLayout?.sessionIds.join(' ') ?? activeSessionId
}

test('a start shows the session viewed last, and closing a tab the one beside it', () => {
  expect(screen()).toBe('b')
  // `b` is on screen, so closing `a` moves nothing. Closing `b` then shows its neighbour, and
  // after the last tab there is none to show.
  handleCloseTab('a')
  expect(screen()).toBe('b')
  handleCloseTab('b')
  expect(screen()).toBe('c')
  handleCloseTab('c')
  expect(screen()).toBeNull()
  expect(readModel().workspaces[0]!.sessions).toHaveLength(4)
})

test('a preview stays once it is moved or kept', () => {
  select('d')
  expect(tabs()).toBe('a b d c')
  select('a')
  expect(tabs()).toBe('a b c')
  select('d')
  // Moving keeps the tab first, so `d` no longer gives way when `b` is selected.
  moveTab('d', 1)
  select('b')
  expect(tabs()).toBe('a d b c')
  handleCloseTab('d')
  select('d')
  keepTab('d')
  select('a')
  // Sorted, because only the survival of `d` matters here and not its place.
  expect(tabs().split(' ').toSorted().join('')).toBe('abcd')
})

// `focus` counts only if the session on screen is closed: in the last case `b` stays, though `c`
// is named.
test.each([
  { why: 'the tab of the menu is shown', closing: ['b', 'c'], focus: 'a', left: 'a' },
  { why: 'nothing is shown after closing all', closing: ['a', 'b', 'c'], focus: null, left: null },
  { why: 'what is on screen stays there', closing: ['a'], focus: 'c', left: 'b' },
])('closing several tabs: $why', ({ closing, focus, left }) => {
  handleCloseTabs(closing, focus)
  expect(screen()).toBe(left)
})

test('closing tabs takes their panes along', () => {
  split('a', 'b', 'c')
  // Two panes stay, so the split does too, and `c` is active at index 1 of `b c`.
  handleCloseTabs(['a'], 'c')
  expect(screen()).toBe('b c')
  expect(readModel().activeSplitIndex).toBe(1)
  handleCloseTab('b')
  expect(screen()).toBe('c')

  split('a', 'b', 'c')
  // Only `a` stays, so the layout is dissolved and its index reset before `a` is shown alone.
  handleCloseTabs(['b', 'c'], 'a')
  expect(screen()).toBe('a')
  expect(readModel()).toMatchObject({ splitLayout: null, activeSplitIndex: 0 })
})

test('steps through sessions and pages, and back to the session behind a page', () => {
  openPageTab('app:monitor', 'System Monitor')
  // Makes the row `a b app:monitor c`, so the page lies between two sessions.
  arrangePageTabs([{ id: 'app:monitor', slot: { after: 'b', before: 'c', index: 2 } }])
  handleStepTab(1)
  expect(screen()).toBe('c')
  handleStepTab(-1)
  expect(screen()).toBe('app:monitor')
  select('b')
  handleStepTab(1)
  // `b` is still the viewed session behind the page, so this step only hides the page.
  handleStepTab(-1)
  expect(screen()).toBe('b')
})

test('keys act on the page in front, never on the tab behind it', () => {
  openPageTab('app:monitor', 'System Monitor')
  handleTabShortcut('closeAllTabs')
  expect(tabs()).toBe('a b c')
  handleTabShortcut('closeTab')
  expect([tabs(), screen()]).toEqual(['a b c', 'b'])
  handleTabShortcut('closeTabsToRight')
  expect(tabs()).toBe('a b')
  // `b` was kept and becomes a preview, which is why `d` takes its place next.
  handleTabShortcut('toggleTabPin')
  select('d')
  expect(tabs()).toBe('a d')
})

test('a page goes back when other sessions come on screen, but not when they end', async () => {
  followPageTabs()
  openPageTab('app:monitor', 'System Monitor')
  // The last argument keeps the page in front while `c` comes up behind it. Without it, the next
  // removal sends the page back.
  await handleRemoveSession('w', 'b', false, 'tab', true)
  expect([screen(), readModel().activeSessionId]).toEqual(['app:monitor', 'c'])
  await handleRemoveSession('w', 'c', false, 'tab')
  expect(screen()).toBe('a')

  split('a', 'd')
  // Opened after the split is set, as the follower would otherwise hide the page at once.
  openPageTab('app:monitor', 'System Monitor')
  removeFromSplit(['d'])
  expect(screen()).toBe('a')
  closePageTab('app:monitor')
  expect(readModel().pageTabs).toEqual([])
})
