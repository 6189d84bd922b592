/*
 * Checks the display order on one scrambled list, and that the sorted list is reused as long as
 * workspaces, workspaceOrder and sessionOrders stay the same objects.
 */
import { expect, test } from 'vitest'
import { orderForDisplay, sortedWorkspaces } from './display-order'
import { testWorkspace } from './test-window'

const workspaces = [
  testWorkspace('playground', [], { isPlayground: true }),
  testWorkspace('tree', [], { parentWorkspaceId: 'a', branchName: 'tree' }),
  testWorkspace('orphan', [], { parentWorkspaceId: 'deleted', branchName: 'orphan' }),
  testWorkspace('a', ['a1', 'a2', 'a3']),
  testWorkspace('b'),
  testWorkspace('home', [], { isHome: true }),
]

// Only b has a place, so orphan and a follow it in list order; orphan counts as regular because
// its parent is absent. The id gone matches nothing.
test('home, the person’s order, what has no place in it yet, worktrees, playgrounds', () => {
  const model = { workspaces, workspaceOrder: ['gone', 'b'], sessionOrders: { a: ['a3', 'gone', 'a1'] } }
  const order = orderForDisplay(model)
  expect(order.map(workspace => workspace.id)).toEqual(['home', 'b', 'orphan', 'a', 'tree', 'playground'])
  expect(order[3]!.sessions.map(session => session.id)).toEqual(['a3', 'a1', 'a2'])

  expect(sortedWorkspaces({ ...model })).toBe(sortedWorkspaces(model))
  expect(sortedWorkspaces({ ...model, workspaceOrder: [] })).not.toBe(sortedWorkspaces(model))
})
