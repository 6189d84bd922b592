/*
 * Checks the order of workspaces and sessions in the sidebar, the order of the list of all
 * sessions, and which session takes over when one closes. The small builders fill in the required
 * fields, so each case spells out only what matters to it. A built workspace has one session,
 * which lets the first test compare sessions and workspaces one to one.
 */
import { expect, test } from 'vitest'
import type { SidebarFolder, TerminalSession, Workspace } from '../records/workspaces'
import {
  mostRecentOtherSession,
  neighborSession,
  orderForAllSessions,
  sessionsInSidebarOrder,
  sidebarWorkspaceOrder,
} from './sidebar-order'

const session = (id: string, more: Partial<TerminalSession> = {}): TerminalSession => ({
  id,
  name: id,
  cwd: '/',
  type: 'regular',
  ...more,
})

const workspace = (id: string, more: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  path: `/${id}`,
  createdAt: 0,
  sessions: [session(`${id}-1`)],
  ...more,
})

const folder = (id: string): SidebarFolder => ({ id, name: id, isExpanded: true, createdAt: 0 })

/**
 * Shuffled on purpose against the expected order: 'filed' comes before 'filed-first' though its
 * folder is second, and 'tree' before its parent. 'pinned' also has a folder, but the pin wins.
 * 'orphan' has no parent here, so it counts as top level and stays when worktrees are hidden.
 */
const workspaces = [
  workspace('plain'),
  workspace('filed', { folderId: 'second' }),
  workspace('filed-first', { folderId: 'first' }),
  workspace('lost', { folderId: 'removed' }),
  workspace('playground', { isPlayground: true }),
  workspace('tree', { parentWorkspaceId: 'pinned', branchName: 'tree' }),
  workspace('orphan', { parentWorkspaceId: 'deleted', branchName: 'orphan' }),
  workspace('pinned', { isPinned: true, folderId: 'first' }),
  workspace('home', { isHome: true }),
]
const folders = [folder('first'), folder('second')]

test.each([
  [{}, 'home pinned tree filed-first filed plain lost orphan playground'],
  [{ showWorktrees: false, showPlayground: false }, 'home pinned filed-first filed plain lost orphan'],
  [{ showHomeWorkspace: false }, 'pinned tree filed-first filed plain lost orphan playground'],
])('workspaces stand in the order of the sidebar (%j)', (choices, order) => {
  const ids = sidebarWorkspaceOrder(workspaces, folders, choices).map(({ id }) => id)
  expect(ids.join(' ')).toBe(order)
  const sessions = sessionsInSidebarOrder(workspaces, folders, choices)
  expect(sessions.map(entry => entry.workspace.id)).toEqual(ids)
})

test('all sessions: pinned ones first, then the recently viewed, then the rest', () => {
  const owner = workspace('w')
  const entries = ['a', 'b', 'c', 'pinned'].map(id => ({
    workspace: owner,
    session: session(id, id === 'pinned' ? { isPinned: true } : {}),
  }))
  // 'gone' matches no entry, 'pinned' already stands on top and the second 'c' adds nothing, which
  // leaves c and b as recent, then a.
  const ordered = orderForAllSessions(entries, ['c', 'gone', 'pinned', 'b', 'c'])
  expect(ordered.map(entry => entry.session.id)).toEqual(['pinned', 'c', 'b', 'a'])

  expect(mostRecentOtherSession(entries, ['c', 'gone', 'b'], 'c')?.session.id).toBe('b')
  expect(mostRecentOtherSession(entries, [], 'c')).toBeNull()
})

test('the neighbour of a closing session is the one before it, else the one after', () => {
  const sessions = [session('a'), session('b'), session('c')]
  expect(neighborSession(sessions, 'b')?.id).toBe('a')
  expect(neighborSession(sessions, 'a')?.id).toBe('b')
  expect(neighborSession([session('a')], 'a')).toBeNull()
  // An unknown id has index -1, and the place after that is 0: without its own check the answer
  // would be 'a'.
  expect(neighborSession(sessions, 'gone')).toBeNull()
})
