/*
 * Checks the counts that warn a person before a worktree is removed, and what removal then does,
 * against real git repositories. Each test takes one worktree through a series of states and asks
 * for its loss after each step, so the steps build on one another and their order matters. The
 * first follows files and commits up to a broken folder; the second covers submodules, clones,
 * ignored files and other worktrees or workspaces inside.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { stubGitSettings } from '../../../test/git-settings'
import { openProject } from './test-project'

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('what a worktree would take with it is counted before it goes', async () => {
  const { repository, git, records, addRepository, addWorktree } = openProject()
  const parent = await addRepository(repository)
  const { id, path } = await addWorktree(parent, 'feature/refunds')
  // `path` is absolute, so this second `-C` overrides the one for the repository.
  const inTree = (...args: string[]) =>
    git('-C', path, '-c', 'user.name=T', '-c', 'user.email=t@t.t', ...args)
  const commit = (message: string) => inTree('commit', '-q', '--allow-empty', '-m', message)
  const loss = async () => {
    const answer = await records.ask('getWorktreeLoss', id)
    return answer?.success ? [answer.data.uncommittedFiles, answer.data.commits] : answer
  }
  expect(await loss()).toEqual([0, 0])
  // The project itself is no worktree, so removing it would delete nothing on the disk.
  expect(await records.ask('getWorktreeLoss', parent.id)).toBeNull()

  writeFileSync(join(path, 'a'), '')
  mkdirSync(join(path, 'new'))
  for (const name of ['b c', 'd']) writeFileSync(join(path, 'new', name), '')
  // The two files in the new folder count one by one, not as a single folder: a, b c and d make 3.
  expect(await loss()).toEqual([3, 0])
  inTree('add', 'a')
  for (const message of ['one', 'two', 'three']) commit(message)
  // The staged file went into the commit 'one', which leaves 2 files and 3 commits.
  expect(await loss()).toEqual([2, 3])
  inTree('branch', 'kept', 'HEAD~1')
  // 'kept' holds 'one' and 'two', so only 'three' would be lost.
  expect(await loss()).toEqual([2, 1])
  inTree('checkout', '-q', '--detach')
  commit('on no branch at all')
  // 'three' is still on the worktree's branch alone, and the new commit hangs on the detached HEAD
  // alone.
  expect(await loss()).toEqual([2, 2])

  rmSync(path, { recursive: true })
  // Without the folder there is no HEAD to ask, so only 'three' on the branch is counted, from the
  // parent's side.
  expect(await loss()).toEqual([0, 1])
  // An empty folder is there but has no link to the repository, so counting fails instead of
  // answering zero.
  mkdirSync(path)
  expect(await loss()).toMatchObject({
    success: false,
    error: expect.stringContaining('not a git repository'),
  })

  await expect(records.ask('removeWorkspace', id)).rejects.toThrow('Git could not delete it')
  // Once git has forgotten the worktree, removal succeeds with a notice. The failed attempt before
  // gave none, hence the single call below.
  git('worktree', 'prune')
  expect(await records.ask('removeWorkspace', id)).toBe(true)
  expect(records.store.get('workspaces')).toEqual([parent])
  expect(records.tell.mock.calls).toMatchObject([[{ message: `The folder ${path} is still there.` }]])
})

test('what lies in a worktree is counted and named, too', async () => {
  const { folder, repository, git, records, addRepository, addWorktree } = openProject()
  // Git by default refuses to clone submodules from a local path.
  stubGitSettings({ 'protocol.file.allow': 'always' })
  const library = join(folder, 'library')
  git('init', '-q', library)
  git('-C', library, 'commit', '-q', '--allow-empty', '-m', 'First')
  // Git quotes such a name in its output unless asked for `-z`.
  git('submodule', '--quiet', 'add', library, 'lib 한글')
  git('submodule', '--quiet', 'add', library, 'not checked out')
  git('commit', '-qm', 'Libraries')

  const parent = await addRepository(repository)
  const { id, path } = await addWorktree(parent, 'feature')
  const loss = async () => {
    const answer = await records.ask('getWorktreeLoss', id)
    if (!answer?.success) throw new Error(answer?.error)
    return answer.data
  }
  const nothing = {
    lock: null,
    workers: [],
    others: [],
    uncommittedFiles: 0,
    commits: 0,
    unpushedCommits: 0,
    ignored: [],
  }
  // Neither submodule is checked out in a new worktree. Their empty folders must not be counted as
  // repositories.
  expect(await loss()).toEqual(nothing)

  const inLibrary = join(path, 'lib 한글')
  git('-C', path, 'submodule', '--quiet', 'update', '--init', 'lib 한글')
  expect(await loss()).toEqual(nothing)
  git('-C', inLibrary, 'commit', '-q', '--allow-empty', '-m', 'Never pushed')
  // Commits the submodule's new position, which would otherwise count as one more changed file.
  git('-C', path, 'commit', '-qam', 'Newer library')
  writeFileSync(join(inLibrary, 'notes'), '')
  git('clone', '-q', library, join(path, 'clone'))
  git('-C', join(path, 'clone'), 'commit', '-q', '--allow-empty', '-m', 'Only here')
  writeFileSync(join(repository, '.git/info/exclude'), '.env\nnode_modules\n.agent\n')
  writeFileSync(join(path, '.env'), 'KEY=1')
  mkdirSync(join(path, 'node_modules/package'), { recursive: true })
  writeFileSync(join(path, 'node_modules/package/index.js'), '')
  // The file is 'notes', as the clone's folder itself doesn't count. The commit is 'Newer
  // library'; the unpushed ones are 'Never pushed' and 'Only here'. What lies in node_modules can
  // be installed again, so it isn't named.
  expect(await loss()).toEqual({
    ...nothing,
    uncommittedFiles: 1,
    commits: 1,
    unpushedCommits: 2,
    ignored: ['.env'],
  })

  const inner = join(path, '.agent', 'inner')
  // The inner worktree lies in an ignored folder, yet it has to be found.
  git('-C', path, 'worktree', 'add', '-q', '-b', 'inner', inner)
  mkdirSync(join(path, 'packages'))
  await addRepository(join(path, 'packages'))
  expect((await loss()).others).toEqual([inner, join(path, 'packages')])
  await expect(records.ask('removeWorkspace', id)).rejects.toThrow(inner)
  expect(existsSync(inner)).toBe(true)
  expect(records.store.get('workspaces')).toHaveLength(3)
  // The last one is 'packages'. It is no worktree, so its folder stays.
  await records.ask('removeWorkspace', records.store.get('workspaces')!.at(-1)!.id)
  rmSync(inner, { recursive: true })
  // Git still lists the inner worktree, but with its folder gone nothing there can be lost.
  expect((await loss()).others).toEqual([])
})
