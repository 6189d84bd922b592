/*
 * Checks what the sidebar search finds and in which order. Projects are compared as a line of ids
 * and sessions as a list of names, so a wrong order fails as well as a wrong match.
 */
import { expect, test } from 'vitest'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { testSession, testWorkspace } from '../../model/test-window'
import { findMatchingProjects, findMatchingSessions } from './matches'

test('finds projects by name, path, folder and worktree, the best match first', () => {
  const folders = [{ id: 'f', name: 'Public APIs' } as SidebarFolder]
  const workspaces = [
    testWorkspace('web', [], { path: '/code/api/web' }),
    testWorkspace('my-api'),
    testWorkspace('api-server'),
    testWorkspace('filed', [], { folderId: 'f' }),
    testWorkspace('parent'),
    testWorkspace('tree', [], { parentWorkspaceId: 'parent', branchName: 'feature/API-2' }),
    testWorkspace('api-orphan', [], { parentWorkspaceId: 'deleted' }),
    testWorkspace('api-playground', [], { isPlayground: true }),
    testWorkspace('other'),
  ]
  const found = (query: string, showWorktrees = true) =>
    findMatchingProjects(workspaces, folders, query, { showWorktrees })
      .map(({ id }) => id)
      .join(' ')
  // Spaces around the query and its case don't count. Names that begin with it come first, then a
  // name that holds it, then path, folder and worktree. The playground is left out, while a
  // worktree whose parent is gone is listed itself.
  expect(found(' aPi ')).toBe('api-server api-orphan my-api web filed parent')
  // `parent` matched only through the branch of its worktree, so it drops out.
  expect(found('api', false)).toBe('api-server api-orphan my-api web filed')
  expect(found('  ')).toBe('')
})

test('finds sessions by name, and behind those by the beginning of an id', () => {
  const id = '3f2a77b0-0000-4000-8000-000000000000'
  const workspace = testWorkspace('w', [], {
    sessions: [
      testSession(id, { name: 'plain' }),
      testSession('b', { name: 'Fix 3f2a' }),
      testSession('c', { name: '3F2A first' }),
    ],
  })
  const entries = workspace.sessions.map(session => ({ workspace, session }))
  const found = (query: string) => findMatchingSessions(entries, query).map(({ session }) => session.name)
  expect(found('3F2a')).toEqual(['3F2A first', 'Fix 3f2a', 'plain'])
  // Three characters are too few to match an id, though this one begins with them.
  expect(found('3f2')).toEqual(['3F2A first', 'Fix 3f2a'])
  // A link can name several sessions by the first eight characters of their ids; the second one
  // here belongs to none.
  expect(found(`orvane://session/${id.slice(0, 8)},77b0de12`)).toEqual(['plain'])
  expect(found('zzz')).toEqual([])
})
