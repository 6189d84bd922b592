/*
 * Runs the panel's handlers against a fake git and GitHub given to openTestWindow, and checks what
 * readPanel then shows and which calls went out. Most tests follow one path: showFolder picks a
 * folder, loadFolder reads it, a handler runs, and the state is read back. Promises that a test
 * settles by hand decide which answer comes first, so races play out the same way each time. The
 * panel's state is shared by the tests, hence the reset before each. The tests of withStaged,
 * describeLoss and the file lists call plain functions and need no window.
 */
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
  handleStage,
  handleStageResolved,
} from './git-steps'
import { checkGitHubAuth } from './github-steps'
import { withoutStaged, withStaged } from './moved-files'
import { isPanelBusy, loadFolder, readFolder, readPanel, showFolder, usePanel } from './panel-state'

// Vitest lifts this above the imports, so the panel code gets the mocked module from the start.
vi.mock('../../model/session-view/input-focus')

/**
 * A folder with nothing to report. Tests spread it and override what they need, so a copy has to
 * be made before anything is changed. The hash is just a word that can be recognised in a recorded
 * call.
 */
const STATUS: GitStatus = {
  top: '/a',
  branch: 'main',
  commit: 'first',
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
/**
 * Gives back a function, so the error is thrown when the fake is called and not while the window
 * is set up.
 */
const fail = (message: string) => () => {
  throw new Error(message)
}

beforeEach(() => {
  // With true the state is replaced, not merged, so no key that an earlier test added is left
  // over.
  usePanel.setState(usePanel.getInitialState(), true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('another folder shows nothing of the one before, also when that answers late', async () => {
  let answerLate = (_status: GitStatus) => {}
  const late = new Promise<GitStatus>(resolve => {
    answerLate = resolve
  })
  // The answer for /a is still pending while /b can be answered at once, which puts the two
  // readings in reverse order.
  const answers: Record<string, unknown> = { '/a': late, '/b': STATUS }
  openTestWindow({
    getGitStatus: (folder: string) => answers[folder],
    gitLog: (folder: string) => [{ hash: folder, message: '', author: '', date: '' }],
  })
  showFolder('/a')
  // Not awaited: this reading can't end before answerLate is called further down.
  const first = loadFolder()
  showFolder('/b')
  // Nothing is awaited since showFolder, so the panel has to be emptied in the same turn, not when
  // the new answer arrives.
  expect(readPanel()).toMatchObject({ status: null, commits: [] })
  await loadFolder()
  // The branch name marks this answer. If it were let in, the panel would show “late” in place of
  // “main”.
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
    gitCommit: () => 'made',
    gitPushCommit: fail('no upstream'),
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
  // The status and the log may be read in either order, so the status is looked for among the last
  // two calls.
  expect(calls.slice(-2)).toContainEqual(['getGitStatus', '/a'])
})

test('what hangs in one folder holds up no other, nor that folder once the panel is opened anew', async () => {
  let end = () => {}
  const push = new Promise<true>((_, fail) => {
    // Rejects the push on demand. Until then it hangs, as with a dead connection.
    end = () => fail(new Error('no line'))
  })
  openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitPush: () => push })
  showFolder('/a')
  const pushed = handlePush()
  expect(isPanelBusy(readPanel())).toBe(true)
  // The first round shows /a again while its push still hangs. That alone has to free the panel,
  // just as going to /b does.
  for (const folder of ['/a', '/b']) {
    showFolder(folder)
    await loadFolder()
    expect(isPanelBusy(readPanel())).toBe(false)
  }
  end()
  await pushed
  // The failure belongs to /a but arrives while /b is shown, so the message names its folder.
  expect(readPanel()).toMatchObject({ folder: '/b', error: '/a: no line', steps: [] })
})

test('whoever stages all resolved files hears how many were not', async () => {
  // The answer 2 is the number of files left unstaged, out of the three that were asked for.
  openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitStageResolved: () => 2 })
  showFolder('/a')
  await handleStageResolved(['a', 'b', 'c'])
  expect(readPanel().error).toBe('2 files still have conflict markers and were not staged.')
})

test('a commit that is asked for twice is made once', async () => {
  const { calls } = openTestWindow({ getGitStatus: () => STATUS, gitLog: () => [], gitCommit: () => 'made' })
  const options = { push: false, onCommitted() {} }
  const commits = () => calls.filter(([name]) => name === 'gitCommit')
  showFolder('/a')
  // Nobody has seen yet what it would take.
  await handleCommit('Text', options)
  // No status was loaded yet, so there is nothing to tell git about what the person saw, and no
  // call is made.
  expect(commits()).toEqual([])
  await loadFolder()
  // Both start in the same turn, before either can finish, and only one may reach git.
  await Promise.all([handleCommit('Text', options), handleCommit('Text', options)])
  expect(commits()).toEqual([
    ['gitCommit', '/a', 'Text', { staged: [], stagedHash: 'nothing', branch: 'main' }],
  ])
  // The guard lasts only as long as the commit: a later one goes through and makes the count 2.
  await handleCommit('Next', options)
  expect(commits()).toHaveLength(2)
})

test('a file moves as it is pressed, stays while git works, and goes back if git can’t', async () => {
  const inGit = { ...STATUS, modified: ['a', 'b', 'c'], stagedHash: '' }
  const answers: (() => void)[] = []
  const steps: string[] = []
  const { calls } = openTestWindow({
    // The hash is made from the staged list, so it changes with the list: a and c give “a,c”.
    getGitStatus: () => ({ ...inGit, stagedHash: String(inGit.staged) }),
    gitLog: () => [],
    gitStage: async (_: string, path: string) => {
      steps.push(path)
      // Each call waits here until the test takes its resolver from answers. Git's lists change
      // only after that.
      await new Promise<void>(resolve => answers.push(resolve))
      if (path === 'b') throw new Error('not this one')
      inGit.modified = inGit.modified.filter(other => other !== path)
      inGit.staged = [...inGit.staged, path]
    },
    gitCommit: () => 'made',
  })
  const shown = () => [readPanel().status!.modified, readPanel().status!.staged].map(String)
  showFolder('/a')
  await loadFolder()
  void handleStage('a')
  void handleStage('b')
  expect(shown()).toEqual(['c', 'a,b'])
  // Git still lists all three files as modified. The pending moves are laid over this new reading,
  // or a and b would jump back.
  await readFolder()
  // Only a has reached git: b waits its turn, though it is already shown as staged.
  expect([shown(), steps]).toEqual([['c', 'a,b'], ['a']])
  answers.shift()!()
  await eventually(() => expect(steps).toEqual(['a', 'b']))
  answers.shift()!()
  await eventually(() => expect(readPanel()).toMatchObject({ error: 'not this one', moves: [] }))
  // The failed b returns to the modified files, while a stays staged because git did take it.
  expect(shown()).toEqual(['b,c', 'a'])

  // A commit takes what stood there, once git says so, too.
  const commits = () => calls.filter(([name]) => name === 'gitCommit').map(([, , , read]) => read)
  // The first round stages c undisturbed. In the second, another file gets staged while git works,
  // and the commit must not carry the hash of a list that the person never saw.
  for (const meanwhile of ['', 'of an agent']) {
    void handleStage('c')
    const committed = handleCommit('Text', { push: false, onCommitted() {} })
    // The commit was asked for already, but git is still held in the stage. Only then is the
    // staged list changed.
    await eventually(() => expect(answers).toHaveLength(1))
    if (meanwhile) inGit.staged = [...inGit.staged, meanwhile]
    answers.shift()!()
    await committed
  }
  expect(commits()).toMatchObject([{ staged: ['a', 'c'], stagedHash: 'a,c' }, { stagedHash: '' }])
})

test('who stages one file after the other and commits at once, commits them', async () => {
  const inGit = { ...STATUS, modified: ['a', 'b'] }
  const readings: (() => void)[] = []
  const { calls } = openTestWindow({
    getGitStatus: async () => {
      // The lists are copied before the wait, so a held answer tells of the time when it was asked
      // for, even if b has been staged since.
      const now = { ...inGit, stagedHash: String(inGit.staged) }
      // Only a reading with exactly one staged file is held, which is the one after a. Readings
      // with none or two pass at once.
      if (now.staged.length === 1) await new Promise<void>(resolve => readings.push(resolve))
      return now
    },
    gitLog: () => [],
    // Changes inGit in place, since the fake status reads from that same object.
    gitStage: (_: string, path: string) => Object.assign(inGit, withStaged(inGit, [path])),
    gitCommit: () => 'made',
  })
  showFolder('/a')
  await loadFolder()
  const first = handleStage('a')
  await eventually(() => expect(readings).toHaveLength(1))
  const second = handleStage('b')
  readings.shift()!()
  await Promise.all([first, second])
  await handleCommit('Text', { push: false, onCommitted() {} })
  const commit = calls.find(([name]) => name === 'gitCommit')
  // The commit has to rest on the reading with both files, not on the held one that knew only a.
  expect(commit?.[3]).toMatchObject({ staged: ['a', 'b'], stagedHash: 'a,b' })
})

test('what has only just come into sight, nobody has read', async () => {
  let status = STATUS
  const { calls } = openTestWindow({ getGitStatus: () => status, gitLog: () => [], gitPush: () => true })
  showFolder('/a')
  await loadFolder()
  // The branch changes behind the panel's back, as when an agent switches it.
  status = { ...STATUS, branch: 'agent' }
  await readFolder()
  expect(readPanel().status).toMatchObject({ branch: 'agent' })
  await handlePush()
  await handlePush()
  const pushes = calls.filter(([name]) => name === 'gitPush').map(([, , read]) => read)
  // The first push still names main, although agent is on display by then. Only the second names
  // agent.
  expect(pushes).toMatchObject([{ branch: 'main' }, { branch: 'agent' }])
})

// Each row is a status before and after staging a, and is checked in both directions. A deleted
// file stays in deleted and joins staged as well, while an untracked one leaves its list and
// counts as created.
test.each<[string, Partial<GitStatus>, Partial<GitStatus>]>([
  ['a changed file', { modified: ['a', 'z'], staged: ['b'] }, { modified: ['z'], staged: ['a', 'b'] }],
  ['a new one', { untracked: ['a'] }, { untracked: [], staged: ['a'], created: ['a'] }],
  ['a deleted one', { deleted: ['a'] }, { deleted: ['a'], staged: ['a'] }],
])('%s is shown as git will list it, also when it is taken back', (_, before, after) => {
  const [unstaged, staged] = [
    { ...STATUS, ...before },
    { ...STATUS, ...after },
  ]
  expect(withStaged(unstaged, ['a'])).toEqual(staged)
  expect(withoutStaged(staged, ['a'])).toEqual(unstaged)
})

test('a renamed file that is taken back is one that is gone, and a new one', () => {
  const renamed = { ...STATUS, staged: ['to'], renamed: [{ from: 'from', to: 'to' }] }
  // Taking back a rename undoes both halves: the old path is missing again, and the new one is
  // unknown to git.
  expect(withoutStaged(renamed, ['to'])).toEqual({ ...STATUS, deleted: ['from'], untracked: ['to'] })
})

test('a reset goes to the folder that it was asked for, or nowhere', async () => {
  const loss = { branch: 'main', commit: 'x', commits: 2, files: 1 }
  let whileAsked = () => {}
  const { calls } = openTestWindow({
    getGitStatus: () => STATUS,
    gitLog: () => [{ hash: 'x', message: '', author: '', date: '' }],
    gitResetLoss: () => loss,
    // Runs whileAsked while the question is open, then answers with the button that goes ahead.
    showMessageBox: () => {
      whileAsked()
      return { response: 1 }
    },
    gitReset: () => true,
  })
  const resets = () => calls.filter(([name]) => name === 'gitReset')
  showFolder('/a')
  await loadFolder()
  await handleReset('abc', true)
  // The loss that was shown in the question goes along with the call.
  expect(resets()).toEqual([['gitReset', '/a', 'abc', true, loss]])
  whileAsked = () => showFolder('/b')
  await handleReset('abc', true)
  // The person agreed, but /b was shown in the meantime, so the count stays at the one reset from
  // before.
  expect(resets()).toHaveLength(1)
})

test.each([
  [2, 1, true, 'This deletes 2 commits and the uncommitted changes in 1 file.'],
  [1, 0, true, 'This deletes 1 commit.'],
  [0, 2, true, 'This deletes the uncommitted changes in 2 files.'],
  [1, 5, false, '1 commit will be taken back. What they changed stays, staged.'],
])('%i commits and %i files, hard: %s', (commits, files, isHard, words) => {
  // A part with a count of zero is left out. A reset that isn't hard mentions no files, even with
  // 5 of them.
  expect(describeLoss({ branch: '', commit: '', commits, files }, isHard)).toBe(words)
})

test('who is signed in stays so where GitHub knows no repository', async () => {
  openTestWindow({
    ghCheckAuth: () => ({ authenticated: true, message: '' }),
    ghRepoView: () => null,
    ghListPRs: fail('Command failed: gh pr list\nno git remotes found\n'),
  })
  showFolder('/a')
  await checkGitHubAuth()
  // Only the telling line of gh's output is kept, without the “Command failed” line and the line
  // break at the end.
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
  // new and gone are staged, so they are missing from created and deleted here.
  expect(unstagedFiles(status)).toEqual({ deleted: ['deleted'], created: ['announced'], count: 4 })
  // The order is that of staged. A path found in none of the special lists counts as modified.
  expect(stagedChanges(status)).toEqual([
    { path: 'new', kind: 'added' },
    { path: 'both', kind: 'modified' },
    { path: 'gone', kind: 'deleted' },
    { path: 'to', kind: 'renamed', from: 'from' },
  ])
  // The folder keeps its slash. A slash at the very end belongs to the name, so “a/b/” splits into
  // “a/” and “b/”.
  expect(['a', 'a/b c/d', 'a/b/'].map(splitPath)).toEqual([
    ['', 'a'],
    ['a/b c/', 'd'],
    ['a/', 'b/'],
  ])
})
