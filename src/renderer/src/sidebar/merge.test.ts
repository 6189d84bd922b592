/*
 * Runs the merge handlers and the branch checkout against a faked window API, and checks the
 * message boxes shown and the git calls made. The helper `merge` sets up the fake answers and the
 * model, runs one handler on the worktree `tree`, and returns the box titles with the calls that
 * matter. The last test calls the checkout handler directly, with loose commits in the folder.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { MergeAnswer } from '../../../shared/source-control/branches'
import { changeModel } from '../model/model'
import { openTestWindow, testWorkspace } from '../model/test-window'
import { handleBranchCheckout } from './leave-branch'
import { handleMergeToMain, handlePullFromMain } from './merge'

vi.mock('../model/session-view/input-focus')
afterEach(() => void vi.unstubAllGlobals())

/**
 * The recorded branch name differs from `cents`, which the fake git reports as current, so the
 * expected calls show that the handlers go by the folder and not by the record.
 */
const tree = testWorkspace('tree', [], { parentWorkspaceId: 'shop', branchName: 'before the switch' })

/** Answers every question with yes. Gives what was said, and what git was asked. */
async function merge(
  run: typeof handleMergeToMain,
  answer: MergeAnswer,
  workspaces = [testWorkspace('shop'), tree],
  current = 'cents',
) {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const { calls } = openTestWindow({
    // The index of the second button: “Merge” in one question and “OK” in the other. Alerts ignore
    // it.
    showMessageBox: () => ({ response: 1 }),
    gitMerge: () => answer,
    gitLooseCommits: () => null,
    // A `current` that is missing from `all` stands for a folder that is on no branch.
    gitListBranches: (path: string) =>
      path === '/tree' ? { current, all: ['cents', 'main'], worktreeBranches: [] } : null,
    openInEditor: () => ({ success: true }),
  })
  changeModel({ workspaces })
  await run(tree)
  const said = calls.flatMap(([name, box]) =>
    name === 'showMessageBox' ? [(box as { title: string }).title] : [],
  )
  // Leaves out the lookups, so that the expectations name only what changes something or opens the
  // editor.
  return { said, asked: calls.filter(([name]) => name === 'gitMerge' || name === 'openInEditor') }
}

const merged = (alreadyUpToDate: boolean): MergeAnswer => ({
  success: true,
  data: { merged: true, alreadyUpToDate },
})
const conflict: MergeAnswer = {
  success: false,
  error: 'Merge conflict occurred',
  data: { merged: false, conflicts: ['price'] },
}

test('a worktree goes into the branch that it came from, in the folder of its parent', async () => {
  const { said, asked } = await merge(handleMergeToMain, merged(false))
  expect(said).toEqual(['Merge Worktree', 'Merge Completed'])
  // The last argument is the answer about loose commits, which stays undefined because
  // `gitLooseCommits` gives null.
  expect(asked).toEqual([['gitMerge', '/shop', 'cents', 'main', undefined]])
  expect((await merge(handleMergeToMain, merged(true))).said[1]).toBe('Already Up to Date')
})

test('its parent’s branch comes in without a checkout; conflicts are resolved in the editor', async () => {
  const { said, asked } = await merge(handlePullFromMain, conflict)
  expect(said).toEqual(['Pull from Main', 'Merge Conflict'])
  expect(asked).toEqual([
    ['gitMerge', '/tree', 'main', undefined, undefined],
    ['openInEditor', '/tree'],
  ])
})

test('says why nothing was merged', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect((await merge(handleMergeToMain, { success: false, error: 'no' })).said[1]).toBe('Merge Failed')
  // `1a2b3c4` is not among `cents` and `main`, so the handler stops before its question and git is
  // not asked to merge.
  const rebasing = await merge(handleMergeToMain, merged(false), undefined, '1a2b3c4')
  expect(rebasing).toEqual({ said: ['Merge Failed'], asked: [] })
  const orphan = await merge(handleMergeToMain, merged(false), [tree])
  expect(orphan).toEqual({ said: ['Error'], asked: [] })
})

// Button 0 stays, 1 leaves the commits behind, and 2 keeps them on a branch named after the first
// seven characters of the head.
test.each<[pressed: number, left: unknown]>([
  [0, 'nothing is done'],
  [1, { head: '1a2b3c4d5e' }],
  [2, { head: '1a2b3c4d5e', keptOn: 'kept-1a2b3c4' }],
])('a folder leaves commits that are on no branch only as the person says: %i', async (response, left) => {
  const { calls } = openTestWindow({
    showMessageBox: () => ({ response }),
    gitLooseCommits: () => ({ head: '1a2b3c4d5e', commits: 3 }),
    gitCheckout: () => true,
    gitListBranches: () => null,
  })
  changeModel({ workspaces: [testWorkspace('shop')] })
  await handleBranchCheckout(testWorkspace('shop'), 'main')
  expect(calls[1]).toMatchObject([
    'showMessageBox',
    { message: expect.stringContaining('“shop” has 3 commits that are on no branch.') },
  ])
  // After button 0 there must be no third call at all.
  expect(calls[2]).toEqual(response === 0 ? undefined : ['gitCheckout', '/shop', 'main', left])
})
