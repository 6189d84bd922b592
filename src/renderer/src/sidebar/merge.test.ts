import { afterEach, expect, test, vi } from 'vitest'
import type { MergeAnswer } from '../../../shared/source-control/branches'
import { changeModel } from '../model/model'
import { openTestWindow, testWorkspace } from '../model/test-window'
import { handleMergeToMain, handlePullFromMain } from './merge'

vi.mock('../model/session-view/input-focus')
afterEach(() => void vi.unstubAllGlobals())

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
    showMessageBox: () => ({ response: 1 }),
    gitMerge: () => answer,
    gitListBranches: (path: string) =>
      path === '/tree' ? { current, all: ['cents', 'main'], worktreeBranches: [] } : null,
    openInEditor: () => ({ success: true }),
  })
  changeModel({ workspaces })
  await run(tree)
  const said = calls.flatMap(([name, box]) =>
    name === 'showMessageBox' ? [(box as { title: string }).title] : [],
  )
  return { said, asked: calls.filter(([name]) => name !== 'showMessageBox' && name !== 'gitListBranches') }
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
  expect(asked).toEqual([['gitMerge', '/shop', 'cents', 'main']])
  expect((await merge(handleMergeToMain, merged(true))).said[1]).toBe('Already Up to Date')
})

test('its parent’s branch comes in without a checkout; conflicts are resolved in the editor', async () => {
  const { said, asked } = await merge(handlePullFromMain, conflict)
  expect(said).toEqual(['Pull from Main', 'Merge Conflict'])
  expect(asked).toEqual([
    ['gitMerge', '/tree', 'main', undefined],
    ['openInEditor', '/tree'],
  ])
})

test('says why nothing was merged', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect((await merge(handleMergeToMain, { success: false, error: 'no' })).said[1]).toBe('Merge Failed')
  const rebasing = await merge(handleMergeToMain, merged(false), undefined, '1a2b3c4')
  expect(rebasing).toEqual({ said: ['Merge Failed'], asked: [] })
  const orphan = await merge(handleMergeToMain, merged(false), [tree])
  expect(orphan).toEqual({ said: ['Error'], asked: [] })
})
