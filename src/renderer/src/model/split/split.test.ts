/*
 * Runs the split view's actions against the window's shared model, with nothing rendered. A test
 * lays out panes with `show`, calls an action and reads the result from `screen` as one string,
 * such as `a b! c`. Document panes also keep their path and view in a store of their own, so their
 * tests read `useDocPanes` beside the model. Followers have to be started before the change they
 * are to answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { changeModel, readModel } from '../model'
import { viewedSessionId } from '../on-screen'
import { handleSelect } from '../select-session'
import { hidePageTab, openPageTab } from '../tabs/page-tabs'
import { openTestWindow, testWorkspace } from '../test-window'
import {
  followDocPanes,
  guardFor,
  guardLeave,
  placeBeside,
  setPath,
  setSource,
  useDocPanes,
} from './doc-panes'
import {
  activatePane,
  addToSplit,
  followEndedPanes,
  handleSplitReorder,
  removeFromSplit,
  sideBySideBlocked,
} from './split'
import { splitAfterRemove } from './split-rules'

// Vitest hoists this above the imports, so the modules under test get the mock as well and need no
// real input to focus.
vi.mock('../session-view/input-focus')

/**
 * One more than split view holds, so `e` can meet a full one.
 */
const SESSIONS = ['a', 'b', 'c', 'd', 'e']

beforeEach(() => {
  // Comes first because it replaces the whole model with its initial state, which would wipe out
  // the workspace set next.
  openTestWindow()
  changeModel({ workspaces: [testWorkspace('w', SESSIONS)], activeWorkspaceId: 'w' })
})
afterEach(() => vi.unstubAllGlobals())

/** The panes in order, the active one with a mark; without a split, the session on screen. */
function screen(): string {
  const { splitLayout, activeSplitIndex, activeSessionId } = readModel()
  if (!splitLayout) return activeSessionId ?? ''
  return splitLayout.sessionIds.map((id, index) => (index === activeSplitIndex ? `${id}!` : id)).join(' ')
}

function show(...ids: string[]): void {
  // Sets both fields, since `screen` looks at the layout first: one left from an earlier step
  // would hide the single session.
  changeModel(
    ids.length === 1
      ? { splitLayout: null, activeSessionId: ids[0]! }
      : { splitLayout: { sessionIds: ids }, activeSessionId: null, activeSplitIndex: 0 },
  )
}

test('sessions join what is on screen until there are four, and the active pane stays so', () => {
  addToSplit('a')
  expect(screen()).toBe('a!')
  removeFromSplit(['a'])
  expect(screen()).toBe('')

  show('a')
  // An id that isn't in the workspaces fails the lookup, before the layout is touched.
  addToSplit('closed while it was dragged')
  expect(screen()).toBe('a')
  expect(sideBySideBlocked('a')).toBe('This is the session on screen')
  addToSplit('a')
  expect(screen()).toBe('a')
  // Adding a pane doesn't write the active index, so the mark stays at `a`.
  for (const id of ['b', 'c', 'd']) addToSplit(id)
  expect(screen()).toBe('a! b c d')
  expect(sideBySideBlocked('e')).toBe('Split view holds 4 panes — close one first')
  addToSplit('e')
  expect(screen()).toBe('a! b c d')
  expect(sideBySideBlocked('c')).toBe('Already in split view')
  addToSplit('c')
  expect(screen()).toBe('a b c! d')
})

// The active index follows its pane: with `c` active at 2, losing `a` moves it to 1. When the
// active pane itself goes from 0, the next one inherits the index. A document left alone keeps its
// layout, unlike a session.
test.each([
  { panes: 'a b c', active: 2, gone: 'a', left: 'b c', now: 1 },
  { panes: 'a b c', active: 0, gone: 'c', left: 'a b', now: 0 },
  { panes: 'a b c', active: 0, gone: 'a', left: 'b c', now: 0 },
  { panes: 'a b doc:1', active: 1, gone: 'doc:1', left: 'a b', now: 1 },
  { panes: 'a doc:1', active: 0, gone: 'a', left: 'doc:1', now: 0 },
])('of $panes with $active active, $gone leaves $left with $now', ({ panes, active, gone, left, now }) => {
  expect(splitAfterRemove(panes.split(' '), active, gone, null)).toEqual({
    kind: 'layout',
    sessionIds: left.split(' '),
    activeIndex: now,
  })
})

test('a session that is left alone needs no split', () => {
  show('a', 'b', 'c')
  removeFromSplit(['a', 'b'])
  expect(screen()).toBe('c')
})

test('a chosen session takes the place of the active pane, or has one already', () => {
  show('a', 'b')
  handleSelect({ id: 'w' }, { id: 'b' })
  expect(screen()).toBe('a b!')
  handleSelect({ id: 'w' }, { id: 'c' })
  expect(screen()).toBe('a c!')
  // The panes swap while index 1 stays active, so the mark passes from `c` to `a`. `e` has no
  // pane, which makes the second call change nothing.
  handleSplitReorder('c', 'a')
  expect(screen()).toBe('c a!')
  handleSplitReorder('c', 'e')
  expect(screen()).toBe('c a!')
})

test('panes go with their sessions, also when several do at once', () => {
  followEndedPanes()
  show('a', 'b', 'c')
  // Only the workspaces change here. The layout still names `a` until the follower compares the
  // sessions and removes its pane, before this call returns.
  changeModel({ workspaces: [testWorkspace('w', ['b', 'c'])] })
  expect(screen()).toBe('b! c')
  changeModel({ workspaces: [testWorkspace('w', [])] })
  expect(screen()).toBe('')
})

/** What a frame does that shows a document with comments in it. */
function standInFrame(id: string) {
  const asked: { verb?: string; agree(): void }[] = []
  // Records the question without answering, so the test decides when the frame agrees.
  guardFor(id).current = (agree, verb) => asked.push({ agree, verb })
  return asked
}

test('a document stands beside the session, which comes back when all panes are gone', () => {
  // `removeFromSplit` changes only the model, so the empty `useDocPanes` expected below depends on
  // this follower.
  followDocPanes()
  show('a')
  expect(placeBeside({ path: '/x.html', line: 7 })).toBe(true)
  const doc = readModel().splitLayout!.sessionIds[1]!
  expect(screen()).toBe(`a! ${doc}`)

  setSource(doc, true)
  expect(useDocPanes.getState()[doc]).toEqual({ path: '/x.html', line: 7, source: true })
  // It is there already.
  activatePane('a')
  expect(placeBeside({ path: '/x.html' })).toBe(true)
  expect(screen()).toBe(`a ${doc}!`)
  activatePane('a')
  // Another path drops the line and leaves the source view, as both belonged to the document
  // before.
  setPath(doc, '/y.html')
  expect(useDocPanes.getState()[doc]).toEqual({ path: '/y.html', source: false })

  // A document alone is still a split, with no session viewed. When it goes too, the layout's
  // `returnTo` names the session to show again.
  removeFromSplit(['a'])
  expect(screen()).toBe(`${doc}!`)
  expect(viewedSessionId(readModel())).toBeNull()
  removeFromSplit([doc])
  expect(screen()).toBe('a')
  expect(useDocPanes.getState()).toEqual({})

  show('a', 'b', 'c', 'd')
  expect(placeBeside({ path: '/x.html' })).toBe(false)
  expect(useDocPanes.getState()).toEqual({})
})

test('a document with something unsaved in it is asked before it gives way', () => {
  show('a')
  placeBeside({ path: '/x.html' })
  placeBeside({ path: '/y.html' })
  const [, first, second] = readModel().splitLayout!.sessionIds as [string, string, string]
  const asked = [standInFrame(first), standInFrame(second)]

  const act = vi.fn()
  // The frames are asked one after the other, and `act` waits for the last to agree. `a` has no
  // frame and holds nothing up.
  guardLeave(['a', first, second], act)
  expect(asked[1]).toEqual([])
  asked[0]![0]!.agree()
  expect(act).not.toHaveBeenCalled()
  expect(asked[1]).toMatchObject([{ verb: 'close' }])
  asked[1]![0]!.agree()
  expect(act).toHaveBeenCalledOnce()

  changeModel({ activeSplitIndex: 1 })
  handleSelect({ id: 'w' }, { id: 'b' })
  expect(screen()).toBe(`a ${first}! ${second}`)
  // Index 1 is this frame's second question; the first was answered above. Until now the document
  // kept its pane.
  asked[0]![1]!.agree()
  expect(screen()).toBe(`a b! ${second}`)
})

test('choosing a session shows it, whatever page is in front', () => {
  show('a', 'b')
  openPageTab('app:monitor', 'System Monitor')
  // `a` is the active pane already, so the split has nothing to change, yet the page must give
  // way. Its tab stays.
  handleSelect({ id: 'w' }, { id: 'a' })
  expect(readModel()).toMatchObject({ activePageId: null, pageTabs: [{ pluginId: 'app:monitor' }] })
  hidePageTab()
})
