import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RequestAnswer, RequestArgs, RequestName, WindowRequests } from '../../bridge/types'
import { registerSourceControlRequests } from './requests'

const handlers = new Map<string, (...args: unknown[]) => unknown>()
const requests: WindowRequests = {
  handle: (name, handler) => void handlers.set(name, handler as never),
  listen: () => {},
}
registerSourceControlRequests(requests)
const ask = async <Name extends RequestName>(name: Name, ...args: RequestArgs<Name>) =>
  (await handlers.get(name)!({ pageId: 1 }, ...args)) as RequestAnswer<Name>

let folder: string
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
const write = (path: string, text: string) => writeFileSync(join(folder, path), text)

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('GIT_CONFIG_COUNT', '2')
  for (const [index, key] of ['user.name', 'user.email'].entries()) {
    vi.stubEnv(`GIT_CONFIG_KEY_${index}`, key)
    vi.stubEnv(`GIT_CONFIG_VALUE_${index}`, 'me')
  }
  git('init', '-q', '-b', 'main')
  mkdirSync(join(folder, 'sub'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

test('files are staged and unstaged by name, whatever the name, also from a folder below the top', async () => {
  const names = ['--hard', '-A', '*.txt', 'a b.txt', ':!x', 'sub/c.txt']
  for (const name of [...names, 'other.txt']) write(name, '1')
  for (const name of names.slice(0, 3)) await ask('gitStage', folder, name)
  await ask('gitStageFiles', join(folder, 'sub'), names.slice(3))
  const staged = () => git('ls-files', '-z').split('\0').filter(Boolean)
  expect(staged().sort()).toEqual([...names].sort())

  await ask('gitUnstage', folder, 'a b.txt')
  expect(staged()).not.toContain('a b.txt')
  expect(await ask('gitCommit', folder, '--amend "$(x)"')).toBe(true)
  expect(git('log', '--format=%s')).toBe('--amend "$(x)"\n')

  // Taken for an option, the name would throw the edit away.
  write('--hard', 'edited')
  await ask('gitStage', folder, '--hard')
  await ask('gitUnstage', folder, '--hard')
  expect(git('status', '--porcelain', '--', './--hard')).toBe(' M --hard\n')
  await ask('gitStageAll', folder)
  expect(staged()).toContain('other.txt')
  await ask('gitUnstageAll', folder)
  expect(staged()).not.toContain('other.txt')
  await expect(ask('gitCommit', folder, 'nothing')).rejects.toThrow('no changes added to commit')
})

test('a checkout takes a branch and nothing else', async () => {
  write('file', 'kept')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('branch', 'other')
  write('file', 'edited')
  await expect(ask('gitCheckout', folder, 'file')).rejects.toThrow('invalid reference: file')
  await expect(ask('gitCheckout', folder, '--force')).rejects.toThrow("'--force' is not a valid branch name")
  expect(git('status', '--porcelain')).toBe(' M file\n')
  expect(await ask('gitCheckout', folder, 'other')).toBe(true)
  expect(git('branch', '--show-current')).toBe('other\n')
  expect(await ask('gitMergeAbort', folder)).toMatchObject({ success: false, errorType: 'UNKNOWN_ERROR' })
})

test('branches are listed, and merged unless something would be lost', async () => {
  expect(await ask('gitListBranches', tmpdir())).toBeNull()
  expect(await ask('gitListBranches', folder)).toEqual({ current: 'main', all: [], worktreeBranches: [] })
  const commit = (text: string) => {
    write('file', text)
    git('add', 'file')
    git('commit', '-qm', text)
  }
  commit('first')
  git('worktree', 'add', '-q', '-b', 'feature/a', join(folder, 'sub/tree'))
  git('update-ref', 'refs/remotes/origin/main', 'HEAD')
  write('.git/info/exclude', 'sub')
  expect(await ask('gitListBranches', folder)).toEqual({
    current: 'main',
    all: ['feature/a', 'main', 'remotes/origin/main'],
    worktreeBranches: ['feature/a', 'main'],
  })

  const merge = () => ask('gitMerge', folder, 'feature/a')
  expect(await merge()).toEqual({ success: true, data: { merged: true, alreadyUpToDate: true } })
  git('checkout', '-q', '-b', 'other')
  git('worktree', 'remove', 'sub/tree')
  git('checkout', '-q', 'feature/a')
  commit('theirs')
  git('checkout', '-q', 'main')
  write('new file', '')
  expect(await merge()).toMatchObject({
    error: expect.stringContaining('Modified files:\nnew file\n\nPlease commit'),
    data: { merged: false, uncommittedChanges: ['new file'] },
  })
  rmSync(join(folder, 'new file'))
  expect(await merge()).toEqual({ success: true, data: { merged: true, alreadyUpToDate: false } })

  git('checkout', '-q', 'other')
  commit('ours')
  expect(await merge()).toEqual({
    success: false,
    error: 'Merge conflict occurred',
    data: { merged: false, conflicts: ['file'] },
  })
  git('merge', '--abort')
  expect(await ask('gitMerge', folder, '--abort')).toMatchObject({
    error: expect.stringContaining('not a valid'),
  })
})

test('a merge into another branch that does not begin leaves the folder on its own', async () => {
  const commit = (file: string, text: string) => {
    write(file, text)
    git('add', '.')
    git('commit', '-qm', text)
  }
  const place = () => git('rev-parse', '--abbrev-ref', 'HEAD').trim()
  const merge = (branch = '한글') => ask('gitMerge', folder, branch, 'main')
  const hook = (name: string, script: string) =>
    writeFileSync(join(folder, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  commit('file', 'first')
  git('tag', '한글')
  git('switch', '-qc', '한글')
  commit('new', 'theirs')
  git('switch', '-qc', 'own', 'main')
  commit('own', 'ours')

  write('file', 'edited')
  expect(await merge()).toMatchObject({ data: { uncommittedChanges: ['file'] } })
  expect(place()).toBe('own')
  git('checkout', 'file')
  expect(await merge('none')).toMatchObject({ success: false })
  expect(place()).toBe('own')

  git('switch', '-q', 'main')
  commit('file', 'more')
  git('switch', '-q', '--detach', 'own')
  hook('pre-merge-commit', 'echo not today >&2; exit 1')
  hook('post-checkout', 'exit 1')
  expect(await merge()).toMatchObject({ success: false, error: expect.stringMatching(/^not today/) })
  expect([place(), git('rev-parse', 'HEAD')]).toEqual(['HEAD', git('rev-parse', 'own')])

  // The branch, not the tag of its name, which has nothing new.
  hook('pre-merge-commit', 'exit 0')
  expect(await merge()).toEqual({ success: true, data: { merged: true, alreadyUpToDate: false } })
  expect([place(), git('show', 'HEAD:new')]).toEqual(['main', 'theirs'])
})

test('GitHub is asked in the folder, and only for a pull request that can exist', async () => {
  vi.stubEnv('SHELL', '/bin/bash')
  vi.stubEnv('PATH', `${join(folder, 'bin')}:${process.env['PATH']}`)
  mkdirSync(join(folder, 'bin'))
  const gh = '#!/bin/sh\n[ "$1" = auth ] && { echo signed in >&2; exit; }\necho "[\\"$PWD $*\\"]"\n'
  writeFileSync(join(folder, 'bin/gh'), gh, { mode: 0o755 })
  writeFileSync(join(folder, '.bash_profile'), `PATH='${join(folder, 'bin')}':$PATH`)

  expect(await ask('ghListPRs', folder)).toEqual([`${folder} pr list --json number,title,state,author,url`])
  expect(await ask('ghMergePR', folder, 7)).toEqual({
    success: true,
    message: `["${folder} pr merge 7 --merge"]\n`,
  })
  expect(await ask('ghAuthLogin')).toEqual({ success: true, message: 'signed in\n' })
  for (const number of [0, 1.5, -1, '--admin' as unknown as number]) {
    await expect(ask('ghMergePR', folder, number)).rejects.toThrow('There is no pull request')
  }
  rmSync(join(folder, 'bin/gh'))
  expect(await ask('ghRepoView', folder)).toBeNull()
})
