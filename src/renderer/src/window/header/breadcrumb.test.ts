/*
 * Checks the labels of the path for a workspace in a folder, a worktree, a playground and no
 * workspace at all.
 */
import { expect, test } from 'vitest'
import { testSession, testWorkspace } from '../../model/test-window'
import { buildSessionBreadcrumb } from './breadcrumb'

const folders = [{ id: 'f', name: 'Clients', isExpanded: true, createdAt: 0 }]
const parent = testWorkspace('web', [], { folderId: 'f' })
/**
 * Has no folder of its own, so "Clients" can only come from its parent.
 */
const tree = testWorkspace('feature', [], { parentWorkspaceId: 'web' })
/**
 * Has a folder id all the same, to show that a playground's path leaves the folder out.
 */
const playground = testWorkspace('Playground 1-2', [], { isPlayground: true, folderId: 'f' })

test.each([
  [parent, 'Clients > web > a'],
  [tree, 'Clients > feature > a'],
  [playground, 'Playground 1-2 > a'],
  [null, 'a'],
])('shows where a session stands', (workspace, path) => {
  const segments = buildSessionBreadcrumb(testSession('a'), workspace, [parent, tree, playground], folders)
  expect(segments.map(segment => segment.label).join(' > ')).toBe(path)
})
