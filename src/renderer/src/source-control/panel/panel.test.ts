import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { GitStatus } from '../../../../shared/source-control/status'
import { openTestWindow } from '../../model/test-window'
import { splitPath } from '../../ui/split-path'
import { stagedChanges, unstagedFiles } from './file-sections'
import {
  describeLoss,
  handleCommit,
  handlePull,
  handlePush,
  handleReset,
  handleStageResolved,
} from './git-steps'
import { checkGitHubAuth } from './github-steps'
import { isPanelBusy, loadFolder, readPanel, showFolder, usePanel } from './panel-state'

vi.mock('../../model/session-view/input-focus')

const STATUS: GitStatus = {
  top: '/a',
  branch: 'main',
  modified: [],
  staged: [],
  stagedHash: 'nothing',
  untracked: [],
  conflicted: [],
  deleted: [],
  renamed: [],
  created: [],
  ahead: 0,
  behind: 0,
  isUnpublished: false,
  isMerging: false,
}
const fail = (message: string) => () => {
  throw new Error(message)
}

beforeEach(() => {
  usePanel.setState(usePanel.getInitialState(), true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('another folder shows nothing of the one before, also when that answers late', async () => {
  let answerLate = (_status: GitStatus) => {}
  const late = new Promise<GitStatus>(resolve => {
    answerLate = resolve
  })
  const answers: Record<string, unknown> = { '/a': late, '/b': STATUS }
  openTestWindow({
    getGitStatus: (folder: string) => answers[folder],
    gitLog: (folder: string) => [{ hash: folder, message: '', author: '', date: '' }],
  })
  showFolder('/a')
  const first = loadFolder()
  await eventually(() => expect(readPanel().commits).toMatchObject([{ hash: '/a' }]))
  showFolder('/b')
  expect(readPanel()).toMatchObject({ status: null, commits: [] })
  await loadFolder()
  answerLate({ ...STATUS, branch: 'late' })
  await first
  expect(readPanel()).toMatchObject({ status: { branch: 'main' }, commits: [{ hash: '/b' }], steps: [] })
})

test('after a failure the folder is read anew, and the reason stays in sight', async () => {
  const onCommitted = vi.fn()
  const { calls } = openTestWindow({
    getGitStatus: () => ({ ...STATUS, conflicted: ['a'] }),
    gitLog: () => [],
    gitPull: fail('Merging stopped: 1 file has conflicts.'),
    gitCommit: () => true,
    gitPush: fail('no upstream'),
  })
  showFolder('/a')
  await handlePull()
  expect(readPanel()).toMatchObject({
    error: 'Merging stopped: 1 file has conflicts.',
    status: { conflicted: ['a'] },
  })
  // What was committed is no draft any more, whatever comes of the push.
  await handleCommit('Text', { push: true, onCommitted })
  expect(onCommitted).toHaveBeenCalled()
  expect(readPanel()).toMatchObject({ error: 'no upstream', steps: [] })
  expect(calls.at(-1)).toEqual(['getGitStatus', '/a'])
})

test('what hangs in one folder holds up no other, nor that folder once the panel is opened anew', async () => {
  let end = () => {}
  const push = new Promise<true>((_, fail) => {
    end = () => fail(new Error('no line'))
  })
  openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitPush: () => push })
  showFolder('/a')
  const pushed = handlePush()
  expect(isPanelBusy(readPanel())).toBe(true)
  for (const folder of ['/a', '/b']) {
    showFolder(folder)
    await loadFolder()
    expect(isPanelBusy(readPanel())).toBe(false)
  }
  end()
  await pushed
  expect(readPanel()).toMatchObject({ folder: '/b', error: '/a: no line', steps: [] })
})

test('whoever stages all resolved files hears how many were not', async () => {
  openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitStageResolved: () => 2 })
  showFolder('/a')
  await handleStageResolved(['a', 'b', 'c'])
  expect(readPanel().error).toBe('2 files still have conflict markers and were not staged.')
})

test('a commit that is asked for twice is made once', async () => {
  const { calls } = openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitCommit: () => true })
  const options = { push: false, onCommitted() {} }
  const commits = () => calls.filter(([name]) => name === 'gitCommit')
  showFolder('/a')
  // Nobody has seen yet what it would take.
  await handleCommit('Text', options)
  expect(commits()).toEqual([])
  await loadFolder()
  await Promise.all([handleCommit('Text', options), handleCommit('Text', options)])
  expect(commits()).toEqual([['gitCommit', '/a', 'Text', { staged: [], stagedHash: 'nothing' }]])
  await handleCommit('Next', options)
  expect(commits()).toHaveLength(2)
})

test('a reset goes to the folder that it was asked for, or nowhere', async () => {
  const loss = { head: 'x', commits: 2, files: 1 }
  let whileAsked = () => {}
  const { calls } = openTestWindow({
    getGitStatus: () => STATUS,
    gitLog: () => [],
    gitResetLoss: () => loss,
    showMessageBox: () => {
      whileAsked()
      return { response: 1 }
    },
    gitReset: () => true,
  })
  const resets = () => calls.filter(([name]) => name === 'gitReset')
  showFolder('/a')
  await handleReset('abc', true)
  expect(resets()).toEqual([['gitReset', '/a', 'abc', true, loss]])
  whileAsked = () => showFolder('/b')
  await handleReset('abc', true)
  expect(resets()).toHaveLength(1)
})

test.each([
  [2, 1, true, 'This deletes 2 commits and the uncommitted changes in 1 file.'],
  [1, 0, true, 'This deletes 1 commit.'],
  [0, 2, true, 'This deletes the uncommitted changes in 2 files.'],
  [1, 5, false, '1 commit will be taken back. What they changed stays, staged.'],
])('%i commits and %i files, hard: %s', (commits, files, isHard, words) => {
  expect(describeLoss({ head: '', commits, files }, isHard)).toBe(words)
})

test('who is signed in stays so where GitHub knows no repository', async () => {
  openTestWindow({
    ghCheckAuth: () => ({ authenticated: true, message: '' }),
    ghRepoView: () => null,
    ghListPRs: fail('Command failed: gh pr list\nno git remotes found\n'),
  })
  showFolder('/a')
  await checkGitHubAuth()
  expect(readPanel()).toMatchObject({ isSignedIn: true, gitHubProblem: 'no git remotes found' })
})

test('files are listed by what can be done with them', () => {
  const status = {
    ...STATUS,
    modified: ['both', 'edited'],
    staged: ['new', 'both', 'gone', 'to'],
    untracked: ['unknown'],
    deleted: ['gone', 'deleted'],
    created: ['new', 'announced'],
    renamed: [{ from: 'from', to: 'to' }],
  }
  expect(unstagedFiles(status)).toEqual({ deleted: ['deleted'], created: ['announced'], count: 4 })
  expect(stagedChanges(status)).toEqual([
    { path: 'new', kind: 'added' },
    { path: 'both', kind: 'modified' },
    { path: 'gone', kind: 'deleted' },
    { path: 'to', kind: 'renamed', from: 'from' },
  ])
  expect(['a', 'a/b c/d', 'a/b/'].map(splitPath)).toEqual([
    ['', 'a'],
    ['a/b c/', 'd'],
    ['a/', 'b/'],
  ])
})
