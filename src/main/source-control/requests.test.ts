/*
 * Runs the source control and GitHub requests against real repositories in a temporary folder and
 * checks the outcome mostly with git itself, so that a request is not judged by its own answer
 * alone. `ask` calls a request by name, while `git` and `write` play the person or the agent who
 * works in the same folder. Many tests read a state first, change the repository behind its back,
 * and then hand the old state to a request, which has to refuse. Hooks and small shell scripts
 * take the place of gpg, ssh-keygen and gh, so that their failures come on demand.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { stubGitSettings } from '../../../test/git-settings'
import type { SignInPrompt } from '../../shared/source-control/github'
import { registerGitHubRequests } from './github-requests'
import { registerSourceControlRequests } from './requests'
import { openRequests } from './test-requests'

/**
 * The requests are registered once, at load, and serve all tests; only the folder is new for each.
 */
const { requests, ask } = openRequests()
registerSourceControlRequests(requests)
/**
 * Nothing empties this list, so the exact match in the GitHub test holds only while no earlier
 * test starts a sign-in.
 */
const prompts: SignInPrompt[] = []
registerGitHubRequests(requests, (_, prompt) => prompts.push(prompt))

/**
 * Set before each test. `git` and `write` read it when they are called, which is why they can be
 * defined before it has a value.
 */
let folder: string
/**
 * The arguments reach git without a shell, so quotes, spaces and newlines in names stay as they
 * are. A non-zero exit throws and fails the test on the spot.
 */
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
/**
 * Parent folders are not made here, so a path below the top needs its folder to exist already.
 */
const write = (path: string, text: string) => writeFileSync(join(folder, path), text)

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The system's temporary folder can be a symbolic link, while git reports resolved paths.
  // Without resolving it here, comparing `top` with `folder` would fail.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
  // Settings and profiles in the home folder of whoever runs the tests are kept out, and a test
  // can write its own here.
  vi.stubEnv('HOME', folder)
  stubGitSettings()
  // Each test begins on a branch without a commit, so HEAD names `main` but resolves to nothing
  // until the first commit.
  git('init', '-q', '-b', 'main')
  mkdirSync(join(folder, 'sub'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

// Each odd name means something else to git when passed carelessly: an option, a pattern or an
// exclusion. `other.txt` is the control, since `-A` or `*.txt` taken at its word would stage it
// too.
test('files are staged and unstaged by name, whatever the name, also from a folder below the top', async () => {
  const names = ['--hard', '-A', '*.txt', 'a b.txt', ':!x', 'sub/c.txt']
  for (const name of [...names, 'other.txt']) write(name, '1')
  for (const name of names.slice(0, 3)) await ask('gitStage', folder, name)
  // Asked from `sub`, yet the names are relative to the top: it is `sub/c.txt`, not `c.txt`.
  await ask('gitStageFiles', join(folder, 'sub'), names.slice(3))
  // With `-z` git neither quotes names nor splits them at newlines. The filter drops the empty
  // piece behind the last NUL.
  const staged = () => git('ls-files', '-z').split('\0').filter(Boolean)
  expect(staged().sort()).toEqual([...names].sort())

  // There is no commit yet, so unstaging can't rely on a HEAD to go back to.
  await ask('gitUnstage', folder, 'a b.txt')
  expect(staged()).not.toContain('a b.txt')
  // The message looks like an option and holds a shell substitution; both must end up in the log
  // as plain text.
  const commit = await ask('gitCommit', folder, '--amend "$(x)"')
  expect(git('rev-parse', 'HEAD')).toContain(commit)
  expect(git('log', '--format=%s')).toBe('--amend "$(x)"\n')

  // Taken for an option, the name would throw the edit away.
  write('--hard', 'edited')
  await ask('gitStage', folder, '--hard')
  await ask('gitUnstage', folder, '--hard')
  // The first column is the index and the second the files on disk, so " M" says that the edit
  // survived and is no longer staged.
  expect(git('status', '--porcelain', '--', './--hard')).toBe(' M --hard\n')
  await ask('gitStageAll', folder)
  expect(staged()).toContain('other.txt')
  await ask('gitUnstageAll', folder)
  expect(staged()).not.toContain('other.txt')
  // After unstaging, the index equals HEAD again, so git itself refuses; its own words reach the
  // caller.
  await expect(ask('gitCommit', folder, 'nothing')).rejects.toThrow('no changes added to commit')
})

test('a commit takes what was read, or nothing', async () => {
  for (const name of ['a', 'b', 'c', 'secrets.env']) write(name, name)
  await ask('gitStage', folder, 'a')
  // Taken once, with only `a` staged, and handed to each attempt below, so every refusal is
  // measured against this one state.
  const read = await status()
  const commit = () => ask('gitCommit', folder, 'text', read)
  git('add', 'b')
  await expect(commit()).rejects.toThrow('1 more file was staged in the meantime.')
  git('add', 'secrets.env')
  await expect(commit()).rejects.toThrow('2 more files were staged in the meantime.')
  // The staged names are again just `a`, as they were read, so only the staged content can give
  // the change away.
  git('reset', '-q', 'b', 'secrets.env')
  write('a', 'other')
  git('add', 'a')
  await expect(commit()).rejects.toThrow('What is staged was changed in the meantime.')
  // Staging the old content again restores what was read, and the commit passes: the state counts,
  // not whether somebody touched it in between.
  write('a', 'a')
  git('add', 'a')
  // What isn't staged may change.
  write('a', 'later')
  write('d', 'new')
  await commit()
  expect(git('show', '--format=%s', '--name-only')).toBe('text\n\na\n')
})

// Steps in `onBranch` carry only the branch that was read, those in `onCommit` the commit as well.
// A new commit on the same branch therefore stops only the second group, and a change of branch
// stops both.
test('a step is done where somebody has read that the folder is, or not at all', async () => {
  const commit = (text: string) => git('commit', '-q', '--allow-empty', '-m', text)
  const shared = join(folder, 'sub/shared')
  git('init', '-q', '--bare', '-b', 'main', shared)
  git('remote', 'add', 'origin', shared)
  write('.git/info/exclude', 'sub')
  commit('first')
  git('push', '-q', '--set-upstream', 'origin', 'main')
  // This one stays unpushed, so a push that wrongly went ahead would show in the log of the shared
  // repository.
  commit('second')
  const read = await status()
  const { branch } = read
  const onBranch: (() => Promise<unknown>)[] = [
    () => ask('gitCommit', folder, 'text', { ...read, commit: undefined }),
    () => ask('gitPull', folder, { branch }),
    () => ask('ghCreatePR', folder, 'title', '', { branch }),
  ]
  const onCommit: typeof onBranch = [
    () => ask('gitCommit', folder, 'text', read),
    () => ask('gitPush', folder, read),
    () => ask('gitResetLoss', folder, read.commit, read),
  ]
  // `%d` adds the names of branches to the log, so a branch that moved shows up as well as a new
  // commit.
  const all = () => [git('log', '--all', '--format=%s%d'), git('-C', shared, 'log', '--all', '--format=%s')]

  commit('of an agent')
  for (const step of onCommit) await expect(step()).rejects.toThrow('Commits have come or gone here')
  git('switch', '-qc', 'agent')
  const before = all()
  // For the `onCommit` steps both the branch and the commit differ by now. The message names the
  // branch, so that check comes first.
  for (const step of [...onBranch, ...onCommit]) await expect(step()).rejects.toThrow('is on “agent” by now')
  expect(all()).toEqual(before)

  // The new commit goes alone, whatever has come since.
  git('switch', '-q', 'main')
  write('file', '')
  git('add', 'file')
  // The hash of this commit alone is pushed later, after `main` has gained another commit and the
  // folder has moved to `agent`.
  const made = await ask('gitCommit', folder, 'third', await status())
  commit('of an agent, too')
  git('switch', '-q', 'agent')
  await ask('gitPushCommit', folder, 'main', made)
  expect(git('-C', shared, 'log', '-1', '--format=%s', 'main')).toBe('third\n')
  // `agent` was created before this commit was made, so its history can't contain it.
  await expect(ask('gitPushCommit', folder, 'agent', made)).rejects.toThrow('“agent” lacks the commit')

  git('switch', '-q', 'main')
  write('file', 'more')
  git('add', 'file')
  // The hook moves HEAD to a new branch while the commit is under way. A check before the commit
  // still sees `main`, so only a look afterwards can tell where the commit went.
  write(
    '.git/hooks/pre-commit',
    '#!/bin/sh\ngit symbolic-ref HEAD refs/heads/late\ngit branch -q late main\n',
  )
  chmodSync(join(folder, '.git/hooks/pre-commit'), 0o755)
  await expect(ask('gitCommit', folder, 'fourth', await status())).rejects.toThrow('It is on “late”')
})

/** No system takes it as one argument. */
const LONG = 'é'.repeat(100_000)

test('a message may be of any length', async () => {
  write('a', '')
  await ask('gitStageAll', folder)
  await ask('gitCommit', folder, `first\n\n${LONG}`)
  // `%b` leaves out the subject, so what remains must be the long body, uncut.
  expect(git('log', '--format=%b').trim()).toBe(LONG)
})

/**
 * The answer is null outside a repository, which `folder` is not, hence the assertion.
 */
const status = async () => (await ask('getGitStatus', folder))!

test('the status tells apart what git does, from any folder of the repository', async () => {
  // A folder in no repository is an ordinary answer, null, while a folder that doesn't exist is an
  // error.
  expect(await ask('getGitStatus', tmpdir())).toBeNull()
  await expect(ask('getGitStatus', join(folder, 'gone'))).rejects.toThrow(/“.+gone” was not found/)
  expect(await ask('gitLog', folder)).toEqual([])
  // The first line differs from file to file, so that no two have the same content and the rename
  // below has a single exact match. The last name holds a newline and quotes, which break a reader
  // that goes line by line.
  for (const name of ['both', 'deleted', 'staged away', 'late', 'old 이름\n"x"'])
    write(name, `${name}\n1\n2\n3`)
  git('add', '.')
  git('commit', '-qm', 'first')
  // These two settings would hide untracked files and renames from a plain status. The expected
  // result has both, so the request must not depend on them.
  git('config', 'status.showUntrackedFiles', 'no')
  git('config', 'status.renames', 'false')
  write('both', '1')
  git('mv', '--', 'old 이름\n"x"', '-new')
  git('rm', '-q', 'staged away')
  write('late', '1')
  write('sub/added', '')
  git('add', 'both', 'late', 'sub/added')
  // Edited again after staging, so it belongs to both lists. `late` is staged and then removed
  // from disk, and counts as modified rather than deleted.
  write('both', '2')
  rmSync(join(folder, 'late'))
  rmSync(join(folder, 'deleted'))
  // Trimming the output would lose the spaces at either end of this name.
  write('sub/ unknown ', '')
  // Asked from `sub`, but the paths are relative to `top`. With no remote the branch is neither
  // ahead nor unpublished, although its commit exists nowhere else.
  expect(await ask('getGitStatus', join(folder, 'sub'))).toEqual({
    top: folder,
    branch: 'main',
    commit: git('rev-parse', 'HEAD').trim(),
    modified: ['both', 'late'],
    staged: ['-new', 'both', 'late', 'staged away', 'sub/added'],
    stagedHash: expect.any(String),
    untracked: ['sub/ unknown '],
    conflicted: [],
    deleted: ['deleted', 'staged away'],
    renamed: [{ from: 'old 이름\n"x"', to: '-new' }],
    created: ['sub/added'],
    ahead: 0,
    behind: 0,
    isUnpublished: false,
    isMerging: false,
  })

  // Taking back the new name of a rename takes back the removal of the old one too; otherwise the
  // old name would now be listed as staged.
  await ask('gitUnstage', folder, '-new')
  expect((await status()).staged).toEqual(['both', 'late', 'staged away', 'sub/added'])
  // Asked from `sub`, it still covers the whole repository: `both` and `late` lie above that
  // folder.
  await ask('gitUnstageAll', join(folder, 'sub'))
  expect((await status()).staged).toEqual([])
})

test('a merge keeps its conflicts out of what is staged at once, and goes on after that is taken back', async () => {
  const tree = join(folder, 'sub/tree')
  write('.git/info/exclude', 'sub')
  for (const name of ['a', '[a]', 'other']) write(name, '1')
  git('add', '.')
  git('commit', '-qm', 'first')
  // In a linked worktree `.git` is a file and not a folder, so the state of a merge can't be
  // looked up at a fixed path below it.
  git('worktree', 'add', '-q', '-b', 'own', tree)
  // `place` goes straight before the file name, so it is either empty or ends with a slash.
  const change = (place: string, text: string) => {
    write(`${place}a`, text)
    // The line of equals signs is ordinary text that looks like the middle of a conflict. As a
    // pattern, `[a]` also matches the file `a`, so mixing the two up would show.
    write(`${place}[a]`, place ? text : 'Title\n=======\n')
    write(`${place}from ${text}`, '')
    execFileSync('git', ['add', '.'], { cwd: join(folder, place) })
    execFileSync('git', ['commit', '-qm', text], { cwd: join(folder, place) })
  }
  change('', 'main')
  change('sub/tree/', 'own')
  expect(await ask('gitMerge', tree, 'main')).toMatchObject({ data: { conflicts: ['[a]', 'a'] } })
  write('sub/tree/other', 'edited')
  // Staging a conflicted file tells git that it is resolved, so staging everything has to pass
  // over both conflicts and take only the rest.
  await ask('gitStageAll', tree)
  expect(await ask('getGitStatus', tree)).toMatchObject({
    isMerging: true,
    conflicted: ['[a]', 'a'],
    staged: ['from main', 'other'],
  })
  // A plain `git reset` would end the merge as well. Here the index is cleared, but the merge and
  // its conflicts must still be there afterwards.
  await ask('gitUnstageAll', tree)
  // This text keeps the line of equals signs but has no opening or closing marker, so it counts as
  // resolved. `a` still has its markers, which gives 1 out of the two names.
  write('sub/tree/[a]', 'own\nTitle\n=======\n')
  expect(await ask('gitStageResolved', tree, ['[a]', 'a'])).toBe(1)
  expect(await ask('getGitStatus', tree)).toMatchObject({ isMerging: true, conflicted: ['a'] })
  // Named outright, `a` is staged even with its markers still in it.
  await ask('gitStageFiles', tree, ['a', 'from main'])
  await ask('gitCommit', tree, 'merged')
  // The line holds the commit and its parents: three hashes mean two parents, so the merge was
  // still known when the commit was made.
  expect(git('-C', tree, 'rev-list', '--parents', '-1', 'HEAD').split(' ')).toHaveLength(3)
})

test('going back takes only what the person was told of', async () => {
  const commit = (text: string) => {
    write('file', text)
    git('add', '.')
    git('commit', '-qm', text)
  }
  write('secrets', 'old')
  commit('first')
  // `secrets` is tracked in the first commit but ignored in the second. Going back would overwrite
  // the ignored file on disk, which a status doesn't mention.
  git('rm', '-q', '--cached', 'secrets')
  write('.gitignore', 'secrets')
  commit('second "x"')
  const log = await ask('gitLog', folder, 2)
  expect(log.map(({ message }) => message)).toEqual(['second "x"', 'first'])
  const first = log[1]!.hash
  write('secrets', 'new')
  write('file', 'edited')
  write('unknown', '')
  const loss = await ask('gitResetLoss', folder, first)
  // The one commit is `second "x"`. The two files are `file`, which was edited, and `secrets`,
  // which the old version would replace; `unknown` stays untouched by a reset and isn't counted.
  expect(loss).toEqual({ branch: 'main', commit: log[0]!.hash, commits: 1, files: 2 })

  // An agent goes on meanwhile.
  commit('third')
  // `loss` names the second commit as the tip, but the tip is the third now, so the approval no
  // longer fits.
  await expect(ask('gitReset', folder, first, true, loss)).rejects.toThrow('nothing was done')
  await expect(ask('gitReset', folder, '--hard')).rejects.toThrow('is no commit')
  expect(git('log', '-1', '--format=%s')).toBe('third\n')
  // With `false` only the branch moves, and what the later commits changed shows up as staged.
  // With `true`, below, that goes as well. The loss is read anew each time because the reset
  // before it changed the state.
  await ask('gitReset', folder, first, false, await ask('gitResetLoss', folder, first))
  expect((await status()).staged).toContain('file')
  await ask('gitReset', folder, first, true, await ask('gitResetLoss', folder, first))
  expect((await status()).staged).toEqual([])
})

test('commits go to another repository and come from there, and nobody is asked in a terminal', async () => {
  const shared = join(folder, 'sub/shared')
  git('init', '-q', '--bare', '-b', 'main', shared)
  git('remote', 'add', 'origin', shared)
  write('.git/info/exclude', 'sub')
  write('file', '1')
  git('add', '.')
  git('commit', '-qm', 'first')
  // A tag with the name of the branch makes the short name `main` ambiguous to git, so a push has
  // to say which of the two it means.
  git('tag', 'main')
  const groupOf = (pid: string) => execFileSync('ps', ['-o', 'pgid=', '-p', pid], { encoding: 'utf8' }).trim()
  const hook = join(folder, '.git/hooks/pre-push')
  // The hook reports its own process group and fails, which brings the number back in the error.
  // It must differ from the group of the test process, as git is to run apart from the terminal's
  // own group.
  writeFileSync(hook, '#!/bin/sh\necho "group $(ps -o pgid= -p $$)" >&2; exit 1\n', { mode: 0o755 })
  const refusal = await ask('gitPush', folder).catch((error: Error) => error.message)
  expect(refusal).toMatch(/^group +\d+/)
  expect(refusal).not.toContain(` ${groupOf(String(process.pid))}\n`)
  rmSync(hook)
  // Cloned while the shared repository is still empty, so the pull below goes into a branch
  // without a commit.
  git('clone', '-q', shared, 'sub/early')
  // Without an upstream there is nothing to count against, so `ahead` is 0 and only
  // `isUnpublished` tells that a push is due.
  expect(await status()).toMatchObject({ ahead: 0, isUnpublished: true })
  await ask('gitPush', folder)
  await ask('gitPull', join(folder, 'sub/early'))
  expect(git('-C', 'sub/early', 'show', 'HEAD:file')).toBe('1')
  expect(await status()).toMatchObject({ isUnpublished: false })

  git('clone', '-q', shared, 'sub/other')
  const inOther = (...args: string[]) => git('-C', 'sub/other', ...args)
  write('sub/other/file', 'theirs')
  inOther('commit', '-qam', 'theirs')
  inOther('push', '-q', 'origin', 'HEAD:refs/heads/main')
  write('file', 'ours')
  git('commit', '-qam', 'ours')
  // The other clone has pushed already, but `behind` stays 0: the status knows only what was last
  // fetched. It becomes 1 after the pull below has fetched.
  expect(await status()).toMatchObject({ ahead: 1, behind: 0 })
  // The dot doesn't match a newline, so the pattern also demands a single line, without git's own
  // hints below it.
  await expect(ask('gitPush', folder)).rejects.toThrow(/^The remote has commits that this branch lacks\. .+$/)
  await expect(ask('gitPull', folder)).rejects.toThrow(
    /^This branch and its upstream have both gone on\. .+$/,
  )
  git('config', 'pull.rebase', 'false')
  await expect(ask('gitPull', folder)).rejects.toThrow(/^Merging stopped: 1 file has conflicts.$/)
  expect(await status()).toMatchObject({ ahead: 1, behind: 1, conflicted: ['file'], isMerging: true })
  await expect(ask('gitPull', folder)).rejects.toThrow('unmerged files')
  git('merge', '--abort')
  git('config', 'pull.rebase', 'true')
  await expect(ask('gitPull', folder)).rejects.toThrow(/^Rebasing stopped: 1 file .* "git rebase --continue"/)
  // HEAD is on no branch during a rebase, hence "unknown", and a stopped rebase is not reported as
  // a merge even though it has conflicts.
  expect(await status()).toMatchObject({ branch: 'unknown', conflicted: ['file'], isMerging: false })

  // What arrives right behind the fetch, nobody has looked at.
  inOther('commit', '-q', '--allow-empty', '-m', 'late')
  const server = join(folder, 'server')
  const push = 'git -C "$(dirname "$0")/sub/other" push -q origin HEAD:main'
  // This serves the fetch and then pushes `late` to the shared repository. A pull that fetched a
  // second time would bring `late` along; the last two checks show that it arrived there but not
  // here.
  writeFileSync(server, `#!/bin/sh\ngit upload-pack "$@"; ${push}\n`, { mode: 0o755 })
  git('-C', 'sub/early', 'config', 'remote.origin.uploadpack', server)
  await ask('gitPull', join(folder, 'sub/early'))
  expect(git('-C', 'sub/early', 'log', '-1', '--format=%s')).toBe('theirs\n')
  expect(git('-C', shared, 'log', '-1', '--format=%s', 'refs/heads/main')).toBe('late\n')
})

test('a step waits for an agent’s own git to end', async () => {
  // Git creates this file while it writes the index, and another git that finds it fails at once.
  // It goes away after 300 ms, so the request has to try again or wait.
  const lock = () => {
    write('.git/index.lock', '')
    setTimeout(() => rmSync(join(folder, '.git/index.lock')), 300)
  }
  write('file', '1')
  lock()
  await ask('gitStage', folder, 'file')
  expect((await status()).staged).toEqual(['file'])

  git('commit', '-qm', 'first')
  git('switch', '-qc', 'other')
  write('file', '2')
  git('commit', '-qam', 'second')
  lock()
  // The folder is on `other`, so switching to `main` comes before the merge and is the first thing
  // to meet the lock.
  expect(await ask('gitMerge', folder, 'other', 'main')).toMatchObject({ data: { merged: true } })
})

test('a checkout takes a branch and nothing else', async () => {
  write('file', 'kept')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('branch', 'other')
  write('file', 'edited')
  // Plain `git checkout file` would restore the file and discard the edit, and `--force` would do
  // so for the whole folder.
  await expect(ask('gitCheckout', folder, 'file')).rejects.toThrow('invalid reference: file')
  await expect(ask('gitCheckout', folder, '--force')).rejects.toThrow("'--force' is not a valid branch name")
  expect(git('status', '--porcelain')).toBe(' M file\n')
  // Both branches are at the same commit, so the edit moves along and doesn't stand in the way.
  expect(await ask('gitCheckout', folder, 'other')).toBe(true)
  expect(git('branch', '--show-current')).toBe('other\n')
  expect(await ask('gitMergeAbort', folder)).toMatchObject({ success: false, errorType: 'UNKNOWN_ERROR' })

  // The rest of a rebase would go to the other branch.
  git('commit', '-qam', 'second')
  // Git appends the path of its to-do list to the editor command, so the list becomes the single
  // word `break` and the rebase stops before it applies a commit.
  git('-c', 'sequence.editor=echo break >', 'rebase', '-q', '-i', 'HEAD~')
  await expect(ask('gitCheckout', folder, 'main')).rejects.toThrow('while rebasing')
})

test('commits on no branch are left only as the person said', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('branch', 'other')
  expect(await ask('gitLooseCommits', folder)).toBeNull()
  git('switch', '-q', '--detach')
  // HEAD is detached, but its commit is still on `main`, so nothing would be lost by leaving.
  expect(await ask('gitLooseCommits', folder)).toBeNull()
  const commit = () => git('commit', '-q', '--allow-empty', '-m', 'loose')
  commit()
  const asked = await ask('gitLooseCommits', folder)
  expect(asked).toEqual({ head: git('rev-parse', 'HEAD').trim(), commits: 1 })
  await expect(ask('gitCheckout', folder, 'main')).rejects.toThrow('1 commit is on no branch')

  // The agent goes on while the question is open.
  commit()
  const { head } = asked!
  // The answer was given for one loose commit. The tip has moved on to a second, so `keptOn` is
  // not acted on and the count in the error is the current one.
  expect(await ask('gitMerge', folder, 'other', 'main', { head, keptOn: 'kept' })).toMatchObject({
    error: expect.stringContaining('2 commits are on no branch, and nobody was asked'),
  })
  const latest = (await ask('gitLooseCommits', folder))!.head
  // With the current tip the answer holds: a branch `kept` is put on it, and the folder can leave
  // without losing either commit.
  await ask('gitCheckout', folder, 'main', { head: latest, keptOn: 'kept' })
  expect(git('rev-parse', 'kept').trim()).toBe(latest)
})

// No system but Linux has names that are no text.
test.runIf(process.platform === 'linux')(
  'a file whose name is no text is staged alone, and never with its conflict',
  async () => {
    // The byte 0xE9 alone is not valid UTF-8. Read as text it becomes U+FFFD, so the name that the
    // caller sees is not the name on disk.
    const name = Buffer.concat([Buffer.from(`${folder}/[caf`), Buffer.from([0xe9]), Buffer.from(']')])
    const commit = async (text: string) => {
      writeFileSync(name, text)
      await ask('gitStage', folder, '[caf\ufffd]')
      await ask('gitCommit', folder, text)
    }
    // Differs from the other name in a single character. A wildcard in place of the unreadable one
    // would stage this file too.
    write('[cafe]', '')
    await commit('first')
    expect((await status()).untracked).toEqual(['[cafe]'])
    rmSync(join(folder, '[cafe]'))
    git('switch', '-qc', 'own')
    await commit('theirs')
    git('switch', '-q', 'main')
    await commit('ours')
    expect(await ask('gitMerge', folder, 'own')).toMatchObject({ data: { conflicts: ['[caf\ufffd]'] } })
    await ask('gitStageAll', folder)
    expect((await status()).conflicted).toHaveLength(1)
  },
)

test('branches are listed, and merged unless something would be lost', async () => {
  expect(await ask('gitListBranches', tmpdir())).toBeNull()
  // The branch has no commit yet, so it is the current one without being in the list.
  expect(await ask('gitListBranches', folder)).toEqual({ current: 'main', all: [], worktreeBranches: [] })
  const commit = (text: string) => {
    write('file', text)
    git('add', 'file')
    git('commit', '-qm', text)
  }
  commit('first')
  git('worktree', 'add', '-q', '-b', 'feature/a', join(folder, 'sub/tree'))
  // This makes a remote-tracking branch without a remote, enough for the list.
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
  // Git refuses to check out a branch that another worktree holds, so that worktree goes first.
  git('worktree', 'remove', 'sub/tree')
  git('checkout', '-q', 'feature/a')
  commit('theirs')
  git('checkout', '-q', 'main')
  // An untracked file is enough to stop the merge, although `feature/a` doesn't touch it.
  write('new file', '')
  expect(await merge()).toMatchObject({
    error: expect.stringContaining('Modified files:\nnew file\n\nPlease commit'),
    data: { merged: false, uncommittedChanges: ['new file'] },
  })
  rmSync(join(folder, 'new file'))
  // `main` has no commit of its own since the split, so it just moves forward; that is a merge,
  // but not "already up to date".
  expect(await merge()).toEqual({ success: true, data: { merged: true, alreadyUpToDate: false } })

  git('checkout', '-q', 'other')
  commit('ours')
  expect(await merge()).toEqual({
    success: false,
    error: 'Merge conflict occurred',
    errorType: 'UNKNOWN_ERROR',
    data: { merged: false, conflicts: ['file'] },
  })
  // The request leaves the conflicted merge open, so it has to be ended here before the next one.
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
  // The tag stays on the first commit, which `main` already contains, while the branch of the same
  // name goes on to `theirs`.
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
  // Now `main` has a commit that the branch lacks, so a merge commit is needed; without one git
  // wouldn't run the pre-merge-commit hook.
  commit('file', 'more')
  // The folder is on a commit and no branch, so going back must restore exactly that and not
  // switch to `own`.
  git('switch', '-q', '--detach', 'own')
  hook('pre-merge-commit', 'echo not today >&2; exit 1')
  // This hook runs after the switch has happened, yet makes git exit with an error. The exit
  // status therefore doesn't tell where the folder is.
  hook('post-checkout', 'exit 1')
  expect(await merge()).toMatchObject({ success: false, error: expect.stringMatching(/^not today/) })
  expect([place(), git('rev-parse', 'HEAD')]).toEqual(['HEAD', git('rev-parse', 'own')])

  // The branch, not the tag of its name, which has nothing new.
  hook('pre-merge-commit', 'exit 0')
  expect(await merge()).toEqual({ success: true, data: { merged: true, alreadyUpToDate: false } })
  expect([place(), git('show', 'HEAD:new')]).toEqual(['main', 'theirs'])
})

test('a branch that began on another one’s upstream gets its own when it is pushed', async () => {
  const shared = join(folder, 'sub/shared')
  git('init', '-q', '--bare', '-b', 'main', shared)
  // Neither remote is called "origin", and the one that isn't meant comes first, so only the
  // upstream points to `shop`.
  for (const name of ['other', 'shop']) git('remote', 'add', name, shared)
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('push', '-q', 'shop', 'main')
  // Started from a remote branch, `topic` takes `shop/main` as its upstream. Its push must create
  // `shop/topic` and leave `main` over there alone.
  git('switch', '-qc', 'topic', 'shop/main')
  git('commit', '-q', '--allow-empty', '-m', 'Of an agent')
  await ask('gitPush', folder)
  expect(git('-C', shared, 'log', '--format=%s', 'topic')).toBe('Of an agent\nfirst\n')
  expect(git('rev-parse', '--abbrev-ref', 'topic@{upstream}')).toBe('shop/topic\n')
})

test('a new branch goes where the person has theirs go, and a sentence says when that can’t be told', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  for (const name of ['one', 'two', 'fork']) {
    git('init', '-q', '--bare', `sub/${name}`)
    git('remote', 'add', name, join(folder, 'sub', name))
  }
  await expect(ask('gitPush', folder)).rejects.toThrow(/^This repository has no remote called “origin”\..+$/)
  git('config', 'remote.pushDefault', 'fork')
  await ask('gitPush', folder)
  git('switch', '-qc', 'topic')
  // A setting for the branch outranks `remote.pushDefault`, so `topic` goes to `two` while `main`
  // went to `fork`; `one` receives nothing.
  git('config', 'branch.topic.pushRemote', 'two')
  await ask('gitPush', folder)
  const branches = ['one', 'two', 'fork'].map(name =>
    git('-C', `sub/${name}`, 'branch', '--format=%(refname)'),
  )
  expect(branches).toEqual(['', 'refs/heads/topic\n', 'refs/heads/main\n'])
  git('switch', '-q', '--detach')
  await expect(ask('gitPush', folder)).rejects.toThrow(/^This folder is on no branch, .*nothing to push\.$/)
})

test('a repository in the repository isn’t staged, and whoever stages all hears of it', async () => {
  // Git treats the two differently: it refuses to add a repository without a commit, but records
  // one with a commit as a link. Both have to be reported.
  for (const name of ['empty', 'sub/lib']) git('init', '-q', name)
  git('-C', 'sub/lib', 'commit', '-q', '--allow-empty', '-m', 'first')
  write('file', '1')
  const refusal = 'These folders are repositories of their own and were not staged:\n\nempty/\nsub/lib/'
  await expect(ask('gitStageAll', folder)).rejects.toThrow(refusal)
  // The request rejects, but the ordinary file has been staged all the same.
  expect(git('ls-files')).toBe('file\n')
  await expect(ask('gitStageFiles', folder, ['empty/'])).rejects.toThrow('This folder is a repository')
})

test('a signature that needs a passphrase is asked for in no terminal', async () => {
  vi.stubEnv('GPG_TTY', '/dev/tty')
  // The script speaks only when GPG_TTY is empty, although the line above sets it, so its words
  // appear only if the variable is kept from git.
  write('gpg', '#!/bin/sh\n[ -z "$GPG_TTY" ] && echo "\x1b[31mno terminal" >&2; exit 2\n')
  chmodSync(join(folder, 'gpg'), 0o755)
  for (const [key, value] of [
    ['gpg.program', join(folder, 'gpg')],
    ['commit.gpgsign', 'true'],
  ])
    git('config', key!, value!)
  await ask('gitStage', folder, 'gpg')
  await expect(ask('gitCommit', folder, 'signed')).rejects.toThrow(
    'Sign once in a terminal, so that gpg knows the passphrase.',
  )
  const refusal = 'Load key "key": incorrect passphrase supplied to decrypt private key'
  // With the format `ssh` git signs through this program instead, and its failure must lead to the
  // advice for ssh, not the one for gpg.
  write('ssh-keygen', `#!/bin/sh\necho '${refusal}' >&2; exit 255\n`)
  chmodSync(join(folder, 'ssh-keygen'), 0o755)
  for (const [key, value] of [
    ['gpg.format', 'ssh'],
    ['gpg.ssh.program', join(folder, 'ssh-keygen')],
    ['user.signingkey', join(folder, 'gpg')],
  ])
    git('config', key!, value!)
  await expect(ask('gitCommit', folder, 'signed')).rejects.toThrow('Run "ssh-add" in a terminal')
  git('config', 'commit.gpgsign', 'false')
  write('.git/hooks/pre-commit', '#!/bin/sh\nprintf "\\033[31mno\\033[0m" >&2; exit 1\n')
  chmodSync(join(folder, '.git/hooks/pre-commit'), 0o755)
  // The hook colours its output; the anchors demand that the escape codes are gone.
  await expect(ask('gitCommit', folder, 'refused')).rejects.toThrow(/^no$/)
})

test('GitHub is asked in the folder, and only for a pull request that can exist', async () => {
  vi.stubEnv('PATH', `${join(folder, 'bin')}:${process.env['PATH']}`)
  mkdirSync(join(folder, 'bin'))
  // For a sign-in the script shows a code and then waits for a file in HOME. For `create` it
  // prints its arguments and the byte count of its input, and otherwise its folder and arguments
  // as a JSON list. `$4` is the title.
  const gh = `#!/bin/sh
if [ "$1 $2" = "auth login" ]; then
  echo "! First copy your one-time code: 12AB-CD34" >&2
  echo "Open this URL to continue in your web browser: https://github.com/login/device" >&2
  while [ ! -e "$HOME/signed-in" ]; do sleep 0.05; done
  echo signed in >&2
elif [ "$4" = 'new branch' ]; then
  echo 'aborted: you must first push the current branch to a remote, or use the --head flag' >&2; exit 1
elif [ "$2" = create ]; then printf '%s|' "$@"; wc -c | tr -d ' '
else echo "[\\"$PWD $*\\"]"
fi
`
  writeFileSync(join(folder, 'bin/gh'), gh, { mode: 0o755 })
  writeFileSync(join(folder, '.bash_profile'), `PATH='${join(folder, 'bin')}':$PATH`)

  expect(await ask('ghListPRs', folder)).toEqual([`${folder} pr list --json number,title,state,author,url`])
  expect(await ask('ghMergePR', folder, 7)).toEqual({
    success: true,
    message: `["${folder} pr merge 7 --merge"]\n`,
  })
  const created = await ask('ghCreatePR', folder, '"$(x)"', "`a`\n'b")
  // The body travels through standard input, so the shell characters in it mean nothing. The 6
  // counts its bytes: a backtick, a, a backtick, a newline, a quote and b.
  expect(created.url).toBe('pr|create|--title|"$(x)"|--body-file|-|6')
  const long = await ask('ghCreatePR', folder, 'long', LONG)
  // Each é takes two bytes in UTF-8, so 100,000 of them make 200,000.
  expect(long.url).toBe('pr|create|--title|long|--body-file|-|200000')

  await expect(ask('ghCreatePR', folder, 'new branch', '')).rejects.toThrow(
    /^This branch is not on GitHub yet. Push it first.$/,
  )

  const shared = join(folder, 'shared')
  git('init', '-q', '--bare', shared)
  git('remote', 'add', 'hub', shared)
  git('switch', '-qc', 'new')
  git('commit', '-q', '--allow-empty', '-m', 'Of an agent')
  // The branch has not been pushed, and the only remote is `hub`. The request pushes it there
  // first and then names it with `--head`.
  const made = await ask('ghCreatePRFromWorktree', folder, 'new', 'New', '')
  expect(made).toMatchObject({ success: true, data: { url: expect.stringContaining('--head|new') } })
  expect(git('-C', shared, 'log', '--format=%s', 'new')).toBe('Of an agent\n')

  // Not awaited, since the sign-in stays open until it is cancelled; the prompt has to arrive in
  // the meantime.
  const cancelled = ask('ghAuthLogin')
  await eventually(() =>
    expect(prompts).toEqual([{ code: '12AB-CD34', address: 'https://github.com/login/device' }]),
  )
  await ask('ghCancelLogin')
  expect(await cancelled).toMatchObject({ success: false })
  const signingIn = ask('ghAuthLogin')
  // This file ends the script's wait, so the second sign-in finishes by itself.
  write('signed-in', '')
  expect(await signingIn).toMatchObject({ success: true, message: expect.stringMatching(/signed in\n$/) })
  // The last value gets past the types on purpose: gh would read it as an option instead of a
  // number.
  for (const number of [0, 1.5, -1, '--admin' as unknown as number]) {
    await expect(ask('ghMergePR', folder, number)).rejects.toThrow('There is no pull request')
  }
  // Git reads settings from the environment only with this count. Once it is gone there is no
  // identity, until `.gitconfig` in HOME gives an address without a name.
  vi.stubEnv('GIT_CONFIG_COUNT', undefined)
  expect(await ask('checkGitConfig')).toBeNull()
  write('.gitconfig', '[user]\nemail = me@example.com')
  expect(await ask('checkGitConfig')).toEqual({ username: '', email: 'me@example.com' })

  // Rewriting an existing file keeps its mode, so the script stays executable. It prints nothing
  // for `auth`, so the reason for the failure has to come from another call.
  const failing = (status: string) =>
    writeFileSync(
      join(folder, 'bin/gh'),
      `#!/bin/sh\n[ "$1" = auth ] || echo "$PROBLEM" >&2; exit ${status}\n`,
    )
  failing('1')
  // A lost connection says nothing about the sign-in, so it still counts as signed in; only the
  // refused credentials don't.
  for (const [problem, authenticated] of [
    ['error connecting to api.github.com\ncheck your internet connection', true],
    ['gh: Bad credentials (HTTP 401)', false],
  ]) {
    vi.stubEnv('PROBLEM', `${problem}`)
    expect(await ask('ghCheckAuth')).toMatchObject({ authenticated })
  }
  // A shell exits with 127 when it can't find a command, so this status stands for gh not being
  // installed.
  failing('127')
  expect(await ask('ghRepoView', folder)).toBeNull()
  expect(await ask('ghAuthLogin')).toMatchObject({
    success: false,
    message: expect.stringContaining('(gh) is not installed'),
  })
  expect(await ask('ghPushBranch', folder, 'main')).toMatchObject({ errorType: 'GH_CLI_NOT_FOUND' })
})
