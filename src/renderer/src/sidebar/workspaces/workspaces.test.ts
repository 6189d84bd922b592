/*
 * Checks the logic behind the sidebar's workspaces: how they are grouped, what counts as open,
 * what unfolding brings back, and when ending all sessions asks or stops. The first three call
 * plain functions with made-up records. The last runs terminateAll against a test window with the
 * removal of sessions mocked, so that the calls themselves can be compared.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { handleRemoveSession } from '../../model/ending/end-sessions'
import { openTestWindow, testWorkspace } from '../../model/test-window'
import { isAnythingOpen, toReopen } from './collapse-all'
import { groupWorkspaces } from './groups'
import { terminateAll } from './terminate-all'

vi.mock('../../model/ending/end-sessions')
vi.mock('../../model/session-view/input-focus')

afterEach(() => {
  // The last test compares the whole list of removal calls, so calls left over from an earlier
  // case would make it fail.
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})

/**
 * The id doubles as the name, and the folder is expanded unless told otherwise.
 */
const folder = (id: string, isExpanded = true): SidebarFolder => ({ id, name: id, isExpanded, createdAt: 0 })

test('every workspace has its place, whatever it belonged to before', () => {
  const groups = groupWorkspaces(
    [
      testWorkspace('home', [], { isHome: true }),
      testWorkspace('pinned', [], { isPinned: true, folderId: 'f' }),
      testWorkspace('filed', [], { folderId: 'f' }),
      testWorkspace('of a deleted folder', [], { folderId: 'gone' }),
      testWorkspace('tree', [], { parentWorkspaceId: 'filed' }),
      testWorkspace('of a deleted workspace', [], { parentWorkspaceId: 'gone' }),
      testWorkspace('of home', [], { parentWorkspaceId: 'home' }),
      testWorkspace('play', [], { isPlayground: true }),
    ],
    [folder('f')],
  )
  const ids = (workspaces: { id: string }[]) => workspaces.map(({ id }) => id)
  expect(groups.home?.id).toBe('home')
  expect(ids(groups.pinned)).toEqual(['pinned'])
  expect(ids(groups.inFolder('f'))).toEqual(['filed'])
  expect(ids(groups.worktreesOf('filed'))).toEqual(['tree'])
  // Those whose folder or parent no longer exists fall back to the regular list. A worktree of
  // home lands there too, as it isn't nested under home.
  expect(ids(groups.regular)).toEqual(['of a deleted folder', 'of a deleted workspace', 'of home'])
  expect(ids(groups.playgrounds)).toEqual(['play'])
})

test('only what the person sees open counts as open', () => {
  const workspaces = [
    testWorkspace('w'),
    testWorkspace('tree', [], { parentWorkspaceId: 'w' }),
    testWorkspace('filed', [], { folderId: 'f' }),
  ]
  const isOpen = (expanded: string[], folders: SidebarFolder[] = [], showWorktrees = true) =>
    isAnythingOpen({ workspaces, folders, expanded: new Set(expanded), showWorktrees })
  expect(isOpen([])).toBe(false)
  expect(isOpen(['w'])).toBe(true)
  // The worktree is unfolded but its parent w is folded, so nobody sees it. The next case is the
  // same with a folded folder around an unfolded workspace.
  expect(isOpen(['tree'])).toBe(false)
  expect(isOpen(['filed'], [folder('f', false)])).toBe(false)
  // An expanded folder counts by itself, even with every workspace folded.
  expect(isOpen([], [folder('f')])).toBe(true)
  expect(isOpen(['gone'])).toBe(false)
})

test('unfolding brings back what was open and is still there, else everything', () => {
  const workspaces = [{ id: 'w' }, { id: 'x' }]
  const folders = [{ id: 'f' }]
  const all = { workspaceIds: ['w', 'x'], folderIds: ['f'] }
  // The folder that is gone is dropped, and x stays folded because something remembered is still
  // there.
  expect(toReopen({ workspaceIds: ['w'], folderIds: ['f', 'gone'] }, workspaces, folders)).toEqual({
    workspaceIds: ['w'],
    folderIds: ['f'],
  })
  // Once the ids that are gone are taken out nothing is left, which is treated like having no
  // memory at all.
  expect(toReopen({ workspaceIds: [], folderIds: ['gone'] }, workspaces, folders)).toEqual(all)
  expect(toReopen(null, workspaces, folders)).toEqual(all)
})

test.each([
  ['nothing runs', {}, 0, ['a', 'b']],
  ['something runs and the person agrees', { running: 'b' }, 1, ['a', 'b']],
  ['something runs and the person thinks better of it', { running: 'b' }, 0, []],
  ['one has a memo and the person thinks better of it', { memo: 'b' }, 0, []],
  ['the question about the first is cancelled', { kept: 'a' }, 0, ['a']],
])(
  'ending all sessions when %s',
  async (_, { running, memo, kept }: Record<string, string>, pressed, ended) => {
    // The response is the index of the pressed button: 0 is Cancel and 1 is OK. When nothing runs
    // and there is no memo, no question is asked and the response plays no part.
    const { calls } = openTestWindow({
      hasRunningProcess: (id: string) => id === running,
      showMessageBox: () => ({ response: pressed }),
    })
    // Answers false for the kept session, as when its own question is cancelled.
    vi.mocked(handleRemoveSession).mockImplementation(async (_, id) => id !== kept)
    const workspace = testWorkspace('w', ['a', 'b'])
    for (const session of workspace.sessions) if (session.id === memo) session.memo = 'words'
    await terminateAll(workspace)
    expect(calls.filter(([name]) => name === 'showMessageBox')).toHaveLength(running || memo ? 1 : 0)
    // These are the removals that were tried, not those that succeeded: with a kept, the call for
    // a is recorded, its false ends the loop, and b is never reached.
    expect(vi.mocked(handleRemoveSession).mock.calls).toEqual(
      ended.map(id => ['w', id, 'processes and memo']),
    )
  },
)
