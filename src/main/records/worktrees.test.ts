/*
 * Exercises the making, syncing, moving and removing of worktrees with real git commands, so that
 * git's own behaviour is part of what is checked. A test sets up a repository, changes it through
 * `records.ask` or directly through `git`, and compares the answer with the stored workspaces and
 * with what is left on disk. `beforeEach` fills the shared variables anew, so the helpers below
 * look them up at the moment of the call. Hooks, a wrapped git and a mocked disk bring about the
 * slow and failing cases.
 */
import { execFileSync, spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { Workspace } from '../../shared/records/workspaces'
import { openProject } from './test-project'
import { openRecords, type Records } from './test-records'
import { parseWorktreeListPorcelain } from './worktree-list'

/**
 * Hoisted together with `vi.mock`, which vitest moves above the imports; a plain constant would
 * not be initialised yet when the factory is run.
 */
const disk = vi.hoisted(() => ({ isSilent: false }))
vi.mock('../disk/in-time', () => ({
  silentWords: (path: string) => `${path} is silent`,
  // Silence is answered as null without calling `look`, so a test can make the disk fall silent at
  // once and need not wait for a time limit.
  inTime: async (_: string, look: () => Promise<unknown>) => (disk.isSilent ? null : look()),
}))

let project: ReturnType<typeof openProject>
let folder: string
let repository: string
let records: Records
let errors: ReturnType<typeof vi.spyOn>

/**
 * Wrapped in a function because `project` is still undefined when this line runs and is replaced
 * before each test.
 */
const git = (...args: string[]) => project.git(...args)
const addRepository = (path: string) => project.addRepository(path)
const addWorktree = (parent: Workspace, branch: string) => project.addWorktree(parent, branch)
const branches = () => git('branch', '--format=%(refname:short)').split('\n')
/**
 * Reads through `records` at each call, so that after a restart, where `records` is assigned
 * again, it shows what the reopened store holds.
 */
const stored = () => records.store.get('workspaces')!
const counts = (imported: number, removed: number, updated: number) => ({
  success: true,
  data: { imported, removed, updated },
})
const nothing = counts(0, 0, 0)

/** Makes git wait after a checkout until `release` is called. */
function slowHook() {
  // Two files serve as signals between the test and the hook: the hook makes the first when it
  // starts and polls for the second, so git can't finish until the test allows it.
  const started = join(folder, 'started')
  const released = join(folder, 'released')
  const hook = join(repository, '.git/hooks/post-checkout')
  // Git runs post-checkout once the files are checked out, so while this loop waits, the worktree
  // and its branch exist but the request that made them is still open.
  writeFileSync(hook, `#!/bin/sh\ntouch '${started}'\nwhile [ ! -e '${released}' ]; do sleep 0.02; done\n`)
  chmodSync(hook, 0o755)
  return {
    running: () => eventually(() => expect(existsSync(started)).toBe(true)),
    release: () => writeFileSync(released, ''),
  }
}

beforeEach(() => {
  project = openProject()
  ;({ folder, repository, records } = project)
  // Keeps expected failures out of the output, and lets a test check that nothing was reported.
  errors = vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  // Gives the console back, and the line after it undoes a stubbed PATH, so that a wrapped git
  // doesn't reach the next test.
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

test('a worktree is made beside the project, through a link too, and survives syncs and a restart', async () => {
  mkdirSync(join(folder, 'links'))
  // The project is stored under its linked path. The default folder is built from that path, not
  // from the real one: `links/project` with branch `feature/login` gives
  // `links/project-worktrees/feature-login`, the slash turned into a hyphen.
  symlinkSync(repository, join(folder, 'links', 'project'))
  const parent = await addRepository(join(folder, 'links', 'project'))
  const worktree = await addWorktree(parent, 'feature/login')
  const path = join(folder, 'links', 'project-worktrees', 'feature-login')
  expect(worktree).toMatchObject({
    name: 'feature/login',
    path,
    parentWorkspaceId: parent.id,
    branchName: 'feature/login',
    baseBranch: 'trunk',
    sessions: [{ name: 'Main', cwd: path }],
  })
  expect(branches()).toEqual(['feature/login', 'trunk'])

  // A second link to the same place, now for the folder in the settings. There the project's name
  // becomes a folder of its own, which gives `again/trees/project/b`.
  symlinkSync(join(folder, 'links'), join(folder, 'again'))
  await records.ask('saveSettings', {
    ...(await records.ask('getSettings')),
    worktreePath: join(folder, 'again', 'trees'),
  })
  const elsewhere = await addWorktree(parent, 'b')
  expect(elsewhere.path).toBe(join(folder, 'again', 'trees', 'project', 'b'))

  // Both worktrees are stored under paths with links in them. A sync that took these for other
  // folders than git's would import or update something here.
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  records = openRecords(folder)
  expect(stored()).toEqual([parent, worktree, elsewhere])

  expect(await records.ask('removeWorkspace', worktree.id)).toBe(true)
  // With false as the last argument the branch outlives its worktree, which is why `b` is still
  // listed below while `feature/login` is gone.
  expect(await records.ask('removeWorkspace', elsewhere.id, false)).toBe(true)
  expect([existsSync(path), existsSync(elsewhere.path)]).toEqual([false, false])
  expect(branches()).toEqual(['b', 'trunk'])
  expect(stored()).toEqual([parent])
  expect(errors).not.toHaveBeenCalled()
})

test('a worktree that cannot be made is refused with the reason', async () => {
  const parent = await addRepository(repository)
  mkdirSync(join(folder, 'plain'))
  const plain = await addRepository(join(folder, 'plain'))
  execFileSync('git', ['init', '--quiet', join(folder, 'new')])
  const empty = await addRepository(join(folder, 'new'))
  // A function, since the folder doesn't exist yet: reading it throws, which shows that a refused
  // name leaves no empty folder behind.
  const inContainer = () => readdirSync(join(folder, 'project-worktrees'))
  expect(await records.ask('addWorktreeWorkspace', parent.id, 'a b')).toMatchObject({ success: false })
  expect(inContainer).toThrow()
  mkdirSync(join(folder, 'project-worktrees', 'taken'), { recursive: true })
  const taken = join(folder, 'project-worktrees', 'taken')
  // Parent, branch, error type and message. The checks run in a fixed order, so `trunk` is refused
  // for its branch before its path is looked at, and `taken`, which is no branch, gets as far as
  // the folder.
  const refusals: [string, string, string, string][] = [
    ['none', 'x', 'UNKNOWN_ERROR', 'Parent workspace not found'],
    [plain.id, 'x', 'NOT_A_REPO', 'Not a git repository'],
    [empty.id, 'x', 'UNKNOWN_ERROR', 'The repository has no commit yet, and a worktree begins with one.'],
    [parent.id, 'trunk', 'BRANCH_EXISTS', "Branch 'trunk' already exists"],
    [parent.id, 'taken', 'WORKTREE_EXISTS', `Worktree path '${taken}' already exists`],
    [parent.id, '--force', 'UNKNOWN_ERROR', "'--force' is not a valid branch name"],
    [parent.id, 'a b', 'UNKNOWN_ERROR', "'a b' is not a valid branch name"],
    [parent.id, '', 'UNKNOWN_ERROR', "'' is not a valid branch name"],
  ]
  for (const [id, branch, errorType, error] of refusals) {
    expect(await records.ask('addWorktreeWorkspace', id, branch)).toEqual({
      success: false,
      error,
      errorType,
    })
  }
  expect(stored()).toEqual([parent, plain, empty])

  // A checkout that fails half-way leaves the name free.
  writeFileSync(join(repository, '.gitattributes'), 'file filter=broken')
  writeFileSync(join(repository, 'file'), '')
  // Committed before the filter is configured. A filter name without a driver lets content pass,
  // while a required filter without a clean command would make this step fail.
  git('add', '.')
  git('-c', 'user.name=T', '-c', 'user.email=t@t.t', 'commit', '-qm', 'Filtered')
  // The command `false` always fails, and `required` turns that into a failed checkout. By then
  // `checkOut` has made the branch `x`, so it must delete it again.
  git('config', 'filter.broken.smudge', 'false')
  git('config', 'filter.broken.required', 'true')
  expect(await records.ask('addWorktreeWorkspace', parent.id, 'x')).toMatchObject({ success: false })
  expect([branches(), inContainer()]).toEqual([['trunk'], ['taken']])
})

test('a worktree whose hook failed after it was made is stored, and the person reads why', async () => {
  const parent = await addRepository(repository)
  const hook = join(repository, '.git/hooks/post-checkout')
  // Git keeps the worktree when this hook fails, but exits with an error. `checkOut` tells this
  // from a real failure by asking whether the folder has the new branch checked out.
  writeFileSync(hook, '#!/bin/sh\necho npm is missing\nexit 1\n', { mode: 0o755 })
  const worktree = await addWorktree(parent, '기능/결제')
  expect(records.tell.mock.calls).toMatchObject([[{ detail: 'npm is missing' }]])
  expect(stored()).toEqual([parent, worktree])
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
})

test('of two worktrees that want one folder at the same time, only one is made', async () => {
  const { id } = await addRepository(repository)
  // Both names become the folder `a-b`. The path is reserved before the checkout begins, so the
  // loser is refused before its branch is made, and two branches remain: `trunk` and the winner's.
  const answers = await Promise.all(
    ['a/b', 'a-b'].map(branch => records.ask('addWorktreeWorkspace', id, branch)),
  )
  expect(answers.filter(answer => answer?.success)).toHaveLength(1)
  expect(branches()).toHaveLength(2)
})

test('what happens while git runs a slow hook is kept', async () => {
  const hook = slowHook()
  const parent = await addRepository(repository)
  // Not awaited, since it can't end before the hook is released; `running` then waits until git
  // has reached the hook.
  const adding = addWorktree(parent, 'slow')
  await hook.running()

  // These changes fall between the start of the request and its last step. They survive because
  // `storeWorktree` reads the list again right before it writes; a list read at the start would
  // undo them.
  await records.ask('renameSession', parent.id, parent.sessions[0]!.id, 'Renamed')
  await records.ask('addSession', parent.id, 'regular', undefined, undefined, 'Added')
  // Git lists the new worktree already; a sync now would give it a second workspace.
  expect(await records.ask('syncWorktreeWorkspaces')).toMatchObject({ success: false })
  hook.release()

  const worktree = await adding
  expect(stored()).toHaveLength(2)
  expect(stored()[0]!.sessions.map(session => session.name)).toEqual(['Renamed', 'Added'])
  expect(stored()[1]).toEqual(worktree)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
})

test('a sync that a removal overtakes brings nothing back', async () => {
  const parent = await addRepository(repository)
  const worktree = await addWorktree(parent, 'short')
  // Both are asked for in the same turn, so the sync sets out while the worktree is still stored.
  // Writing back what it read then would restore the removed row.
  const [sync] = await Promise.all([
    records.ask('syncWorktreeWorkspaces'),
    records.ask('removeWorkspace', worktree.id),
  ])
  expect(sync).toMatchObject({ success: false })
  expect(stored()).toEqual([parent])
})

test('a sync follows what was done outside', async () => {
  const parent = await addRepository(repository)
  const removed = await addWorktree(parent, 'removed')
  const switched = await addWorktree(parent, 'switched')
  const rebasing = await addWorktree(parent, 'rebasing')
  // Five changes behind the program's back: one worktree removed, one switched to a new branch,
  // one detached, one added on a branch and one added detached.
  git('worktree', 'remove', removed.path)
  git('-C', switched.path, 'switch', '-q', '-c', 'other')
  git('-C', rebasing.path, 'checkout', '-q', '--detach')
  git('worktree', 'add', '-q', '-b', 'outside/new', join(folder, 'out side'))
  git('worktree', 'add', '-q', '--detach', join(folder, 'detached'))
  await records.ask('renameSession', switched.id, switched.sessions[0]!.id, 'Kept')

  // Imported is `outside/new`, removed is `removed`, updated is `switched`. The detached ones
  // don't count: the known one keeps its row unchanged, and the unknown one gets none.
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(1, 1, 1))
  expect(records.forgetSession.mock.calls).toEqual([[removed.sessions[0]!.id]])
  expect(records.forgetWorkspace.mock.calls).toEqual([[removed.id]])
  expect(stored().slice(0, 3)).toMatchObject([
    parent,
    { id: switched.id, name: 'switched', branchName: 'other', sessions: [{ name: 'Kept' }] },
    rebasing,
  ])
  const imported = stored()[3]!
  expect(imported).toMatchObject({
    name: 'outside/new',
    branchName: 'outside/new',
    parentWorkspaceId: parent.id,
    path: join(folder, 'out side'),
  })
  // The branch it started from is known only for worktrees made here, where it is read from the
  // parent at that moment.
  expect(imported).not.toHaveProperty('baseBranch')
  expect(stored()).toHaveLength(4)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)

  // No repository any more: its worktrees' workspaces stay as they are.
  rmSync(join(repository, '.git'), { recursive: true })
  const before = stored()
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  expect(stored()).toEqual(before)
})

test('a removed worktree stays while somebody has written a memo there, and git may list it without bringing it back', async () => {
  const parent = await addRepository(repository)
  const merged = await addWorktree(parent, 'merged')
  const [{ id } = { id: '' }] = merged.sessions
  await records.ask('updateSessionMemo', merged.id, id, '', ['still to do'])
  git('worktree', 'remove', merged.path)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  expect(stored()).toHaveLength(2)
  // With the list of memos empty again, nothing holds the row any longer, and the next sync
  // removes it.
  await records.ask('updateSessionMemo', merged.id, id, '', [])
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(0, 1, 0))

  // Deleting the folder by hand leaves git's entry in place. The list alone therefore doesn't
  // prove that a worktree is there, and none is imported.
  git('worktree', 'add', '-q', join(folder, 'deleted'), 'merged')
  rmSync(join(folder, 'deleted'), { recursive: true })
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
})

test('a removed worktree stays while a program runs there, and its row becomes that of the next one', async () => {
  const parent = await addRepository(repository)
  const merged = await addWorktree(parent, 'merged')
  const [session] = merged.sessions
  // The test's own process stands for the program, since it is certain to be running.
  records.programs.set(session!.id, { pid: process.pid })
  git('worktree', 'remove', merged.path)
  // Frees the name, as a new worktree is refused while its branch exists. Git would not delete the
  // branch before its worktree is gone.
  git('branch', '-D', 'merged')
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)

  const again = await addWorktree(parent, 'merged')
  // The new worktree lies in the folder of the kept row, so it takes over that row's id. Its own
  // session comes first and the former ones follow, so the running program keeps its session.
  expect(again).toMatchObject({ id: merged.id, path: merged.path, sessions: [{ name: 'Main' }, session!] })
  expect(stored()).toEqual([parent, again])
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)

  // Another worktree has its branch now, which isn't where it has moved.
  const other = await addWorktree(parent, 'other')
  // Git refuses to check out one branch in two worktrees, so this one has to go before `other` can
  // switch to `merged`.
  git('worktree', 'remove', again.path)
  git('-C', other.path, 'switch', '-q', 'merged')
  records.programs.clear()
  // One removed and one updated: the old row goes although its branch is still checked out,
  // because the worktree that has it already owns a row.
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(0, 1, 1))
  expect(stored()).toMatchObject([parent, { id: other.id, path: other.path, branchName: 'merged' }])
})

test('only locks that Claude Code left behind are overridden, and what git refuses to delete stays whole', async () => {
  const parent = await addRepository(repository)
  const [own, left] = [await addWorktree(parent, 'own'), await addWorktree(parent, 'left')]
  git('worktree', 'lock', own.path)
  const away = join(folder, 'away')
  // The second round takes the folder away while git still lists it as locked. A missing folder
  // must not pass for a finished removal. A lock without a reason is an empty string, which still
  // counts as a lock.
  for (const move of [() => {}, () => renameSync(own.path, away)]) {
    move()
    expect(await records.ask('getWorktreeLoss', own.id)).toMatchObject({ data: { lock: '' } })
    await expect(records.ask('removeWorkspace', own.id)).rejects.toThrow('locked')
  }
  renameSync(away, own.path)
  git('worktree', 'unlock', own.path)
  // Without its `.git` file git won't remove the worktree but goes on listing it. That combination
  // makes the removal throw before it gets to the branch.
  renameSync(join(own.path, '.git'), away)
  await expect(records.ask('removeWorkspace', own.id)).rejects.toThrow('Git could not delete it')
  expect([stored(), branches()]).toEqual([
    [parent, own, left],
    ['left', 'own', 'trunk'],
  ])
  expect(records.forgetSession).not.toHaveBeenCalled()

  const [{ id } = { id: '' }] = parent.sessions
  // Locks the worktree as Claude Code would, asks who works there and unlocks it, since git
  // refuses to lock a worktree twice.
  const asksFor = async (pid: number) => {
    git('worktree', 'lock', '--reason', `claude session left (pid ${pid} start 1)`, left.path)
    const answer = await records.ask('getWorktreeLoss', left.id)
    git('worktree', 'unlock', left.path)
    return answer?.success && answer.data.workers
  }
  records.programs.set(id, { pid: process.pid })
  // The program runs in the project's session, outside the worktree. When the lock names its pid
  // it counts as working there wherever its folder is; when the lock names pid 1, its real folder
  // decides, and nobody is found.
  expect([await asksFor(process.pid), await asksFor(1)]).toEqual([['Main (project)'], []])
  // Here the lock names another process, and the program is found by its working folder alone.
  const program = spawn('sleep', ['60'], { cwd: left.path })
  records.programs.set(id, { pid: program.pid! })
  expect(await asksFor(1)).toEqual(['Main (project)'])
  program.kill()
  // The reason matches Claude Code's pattern, so the removal goes ahead with `--force` given
  // twice, which git demands for a locked worktree.
  git('worktree', 'lock', '--reason', 'claude agent a1 (pid 1 start 1)', left.path)
  expect(await records.ask('removeWorkspace', left.id)).toBe(true)
  expect([existsSync(left.path), branches()]).toEqual([false, ['own', 'trunk']])
})

test('a worktree that was moved keeps its sessions, and a project that comes back gets its own again', async () => {
  const parent = await addRepository(repository)
  const worktree = await addWorktree(parent, 'feature/a')
  await records.ask('updateSessionMemo', worktree.id, worktree.sessions[0]!.id, 'words')
  const path = join(folder, 'moved here')
  expect(await records.ask('lacksWorktrees')).toBe(false)
  git('worktree', 'move', worktree.path, path)
  expect(await records.ask('lacksWorktrees')).toBe(true)
  // Counted as one update, not as a removal and an import, which would have cost the session its
  // memo.
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(0, 0, 1))
  expect(await records.ask('lacksWorktrees')).toBe(false)
  expect(records.forgetSession).not.toHaveBeenCalled()
  const sessions = [{ ...worktree.sessions[0]!, memo: 'words', cwd: path }]
  expect(stored()).toEqual([parent, { ...worktree, path, sessions }])

  // The worktree's row stays behind with the id of a parent that is gone. Once the same repository
  // is added again, the sync gives it the new parent's id, and it keeps its place before the
  // project in the list.
  await records.ask('removeWorkspace', parent.id)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  const again = await addRepository(repository)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(0, 0, 1))
  expect(stored()).toEqual([{ ...worktree, path, sessions, parentWorkspaceId: again.id }, again])
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
})

test('a git that hangs for one project leaves the others in sync', async () => {
  const parent = await addRepository(repository)
  mkdirSync(join(folder, 'stuck'))
  await addRepository(join(folder, 'stuck'))
  git('worktree', 'add', '-q', '-b', 'new', join(folder, 'new'))
  // Looked up before PATH is changed; afterwards the wrapper would find itself and never reach
  // git.
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  mkdirSync(join(folder, 'bin'))
  // Nothing ends it, as on a network folder that is gone.
  const script = `#!/bin/sh\ntrap '' INT TERM\ncase $2 in */stuck) sleep 8;; esac\nexec '${real}' "$@"\n`
  // Stalls for eight seconds when the second argument ends in `/stuck`, and passes other calls on.
  // INT and TERM are ignored, so a polite request to stop doesn't end it sooner.
  writeFileSync(join(folder, 'bin', 'git'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${join(folder, 'bin')}:${process.env['PATH']}`)
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(1, 0, 0))
  expect(stored().at(-1)).toMatchObject({ name: 'new', parentWorkspaceId: parent.id })
  expect(warned.mock.calls[0]!.join(' ')).toContain('git did not answer')
})

test('while a disk is silent, as a network folder that is gone, its workspaces stay', async () => {
  const parent = await addRepository(repository)
  const removed = await addWorktree(parent, 'removed')
  git('worktree', 'remove', removed.path)
  await records.ask('saveSettings', { ...(await records.ask('getSettings')), homeWorkspacePath: folder })
  const before = await records.ask('getWorkspaces')
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  disk.isSilent = true
  expect(await records.ask('getWorkspaces')).toEqual(before)
  // The worktree really is gone, but a disk that doesn't answer can't show that, so its row must
  // stay until the disk speaks again.
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  expect(warned.mock.calls[0]!.join(' ')).toContain('did not answer')
  expect(await records.ask('getWorktreeLoss', removed.id)).toMatchObject({ success: false })
  // Set back here because `afterEach` doesn't touch this flag, which the following tests share.
  disk.isSilent = false
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(0, 1, 0))
})

test('the worktrees of a folder inside a repository lie beside the repository, and begin in that folder', async () => {
  const app = join(repository, 'packages', 'app')
  mkdirSync(app, { recursive: true })
  const parent = await addRepository(app)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
  // Made before `packages/app` is committed, so this checkout lacks the folder, whereas `outside`,
  // added further down, has it.
  git('worktree', 'add', '-q', '-b', 'before', join(folder, 'before'))
  writeFileSync(join(app, 'file'), '')
  git('add', '.')
  git('-c', 'user.name=T', '-c', 'user.email=t@t.t', 'commit', '-qm', 'App')
  // On a detached HEAD git names no current branch, so the base branch falls back to `main`,
  // although the repository's branch is `trunk`.
  git('checkout', '-q', '--detach')

  const path = join(folder, 'project-worktrees', 'x')
  const inApp = join(path, 'packages', 'app')
  const worktree = await addWorktree(parent, 'x')
  expect(worktree).toMatchObject({ path, baseBranch: 'main', sessions: [{ cwd: inApp }] })
  const added = await records.ask('addSession', worktree.id, 'regular')
  expect(added).toMatchObject({ data: { cwd: inApp } })
  // Worktrees inside the repository would appear here as untracked files.
  expect(git('status', '--porcelain')).toBe('')

  git('worktree', 'add', '-q', '-b', 'outside', join(folder, 'outside'))
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(2, 0, 0))
  const begins = stored()
    .slice(2)
    .map(({ sessions }) => sessions[0]!.cwd)
  // A session begins in the project's folder where the branch has it, and at the top of the
  // worktree where it doesn't.
  expect(begins).toEqual([join(folder, 'before'), join(folder, 'outside', 'packages', 'app')])
  git('worktree', 'move', path, join(folder, 'y'))
  await records.ask('syncWorktreeWorkspaces')
  // The second session is the one added above, so the move has to rewrite the folders of all
  // sessions, subfolder included, and not just the first.
  expect(stored()[1]!.sessions[1]!.cwd).toBe(join(folder, 'y', 'packages', 'app'))
})

test('git’s list of worktrees', () => {
  // The entries end in a line break and are joined by another, which gives the blank line that
  // separates them in git's output. Between them they cover a blank in the path, a slash in the
  // branch, a bare repository, a path to be normalised and a lock with its reason.
  const list = [
    'worktree /a b\nHEAD 12\nbranch refs/heads/feature/x\n',
    'worktree /bare\nbare\n',
    'worktree /c/../d\nHEAD 12\ndetached\nlocked why\n',
    '',
  ]
  expect(parseWorktreeListPorcelain(list.join('\n'))).toEqual([
    { path: '/a b', branch: 'feature/x' },
    { path: '/bare', branch: null },
    { path: '/d', branch: null, lock: 'why' },
  ])
  expect(parseWorktreeListPorcelain('')).toEqual([])
})

test('a worktree whose folder has blanks and line breaks in its name stays what it is', async () => {
  await addRepository(repository)
  // Starts and ends with a blank and holds a line break and quotes. Trimming the path or ending it
  // at the line break would name another folder, and the second sync would not find the row again.
  const path = join(folder, ' odd\n"name" ')
  git('worktree', 'add', '-q', '-b', 'odd', path)
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(counts(1, 0, 0))
  expect(stored().at(-1)).toMatchObject({ path, branchName: 'odd' })
  expect(await records.ask('syncWorktreeWorkspaces')).toEqual(nothing)
})
