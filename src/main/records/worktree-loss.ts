import { basename, join, sep } from 'node:path'
import type { Result } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import type { WorktreeLoss } from '../../shared/records/worktree-loss'
import { KnownFolders } from '../disk/known-folders'
import { isFolderInTime } from '../disk/paths'
import { askGit, entriesOf, type Git } from '../git'
import { putAwayFiles } from '../source-control/autostash'
import { hiddenChanges } from '../source-control/hidden-changes'
import { type RecordStore, storedWorkspaces } from './store'
import { listedAt, listWorktrees } from './worktree-list'
import { isClaudesLock, type ProgramReader, workersIn } from './worktree-workers'

/** What package managers put there, and can put there again. */
const INSTALLED = ['node_modules', 'bower_components', 'vendor', 'Pods', '.venv', 'venv', '__pycache__']

/** Looks at what removing the workspace would destroy on the disk; null when that removes nothing there. */
export async function worktreeLoss(
  store: RecordStore,
  workspaceId: string,
  readPrograms: ProgramReader,
): Promise<Result<WorktreeLoss> | null> {
  const workspaces = storedWorkspaces(store)
  const workspace = workspaces.find(({ id }) => id === workspaceId)
  const parent = workspaces.find(({ id }) => id === workspace?.parentWorkspaceId)
  if (!workspace?.branchName || !parent) return null
  const { path, branchName } = workspace
  try {
    const listed = await askGit(parent.path, git => listedAt(git, path))
    const lock = isClaudesLock(listed?.lock) ? null : (listed?.lock ?? null)
    const empty = { others: [], uncommittedFiles: 0, commits: 0, unpushedCommits: 0, ignored: [] }
    const nothing = { lock, workers: [], ...empty }
    // Its disk may only be away.
    if (lock !== null) return { success: true, data: nothing }
    const isThere = await isFolderInTime(path)
    if (isThere === null) throw new Error(`${path} does not answer`)
    if (!isThere) {
      const commits = await askGit(parent.path, git => countOwnCommits(git, branchName))
      return { success: true, data: { ...nothing, commits } }
    }
    const others = await askGit(path, git => findOthersInside(git, workspace, workspaces))
    if (others.length > 0) return { success: true, data: { ...nothing, others } }
    const [workers, work, commits, ignored] = await Promise.all([
      workersIn(workspace, listed?.lock, workspaces, readPrograms),
      countWork(path),
      askGit(path, git => countOwnCommits(git, branchName, 'HEAD')),
      askGit(path, listIgnored),
    ])
    return { success: true, data: { lock, workers, others, ...work, commits, ignored } }
  } catch (error) {
    return { success: false, error: (error as Error).message.trim() }
  }
}

/** Other worktrees of the repository and other stored workspaces that would be deleted with a worktree's folder. */
export async function findOthersInside(
  git: Git,
  worktree: Workspace,
  workspaces: readonly Workspace[],
): Promise<string[]> {
  const listed = await listWorktrees(git)
  const stored = workspaces.filter(({ id }) => id !== worktree.id)
  const folders = new KnownFolders()
  await folders.learn([worktree.path, ...[...listed, ...stored].map(({ path }) => path)])
  const top = folders.folderAt(worktree.path) ?? worktree.path
  const found = [
    ...listed.flatMap(({ path }) => folders.folderAt(path) ?? []).filter(folder => folder !== top),
    ...stored.flatMap(({ path }) => folders.folderAt(path) ?? []),
  ].filter(folder => folder === top || folder.startsWith(top + sep))
  const present: string[] = []
  // Git also lists worktrees whose folders somebody deleted.
  for (const folder of new Set(found)) if ((await isFolderInTime(folder)) !== false) present.push(folder)
  return present
}

/** Counts what is in a checkout only, also in the submodules and other repositories in it: their commits lie there, too. */
async function countWork(
  folder: string,
): Promise<Pick<WorktreeLoss, 'uncommittedFiles' | 'unpushedCommits'>> {
  const { changed, submodules } = await askGit(folder, readCheckout)
  // Git does not look into a repository that it doesn't know.
  const unknown = changed.filter(path => path.endsWith('/'))
  const hidden = await hiddenChanges(folder, 'hSs')
  const files = new Set([...changed, ...hidden, ...(await putAwayFiles(folder))])
  const work = { uncommittedFiles: files.size - unknown.length, unpushedCommits: 0 }
  for (const path of new Set([...submodules, ...unknown])) {
    const repository = join(folder, path)
    if (!(await isFolderInTime(repository)) || !(await askGit(repository, isTop))) continue
    const inside = await countWork(repository)
    work.uncommittedFiles += inside.uncommittedFiles
    work.unpushedCommits += inside.unpushedCommits + (await askGit(repository, countUnpushedCommits))
  }
  return work
}

/** Among all staged files; taking each of them apart would hold up the terminals in a large repository. */
const SUBMODULE = /(?:^|\0)160000 [^\t]*\t([^\0]*)/g

async function readCheckout(git: Git) {
  // Without the lock, so that nothing an agent does there at this moment fails.
  const status = ['--no-optional-locks', 'status', '--porcelain', '-z', '--no-renames']
  const [changed, staged] = await Promise.all([
    git(...status, '--untracked-files=all', '--ignore-submodules=dirty'),
    git('ls-files', '--stage', '-z'),
  ])
  return {
    changed: entriesOf(changed).map(entry => entry.slice(3)),
    submodules: Array.from(staged.matchAll(SUBMODULE), ([, path]) => path!),
  }
}

/** A submodule that isn't checked out is an empty folder of the repository around it. */
const isTop = async (git: Git) => (await git('rev-parse', '--show-prefix')).trim() === ''

async function countUnpushedCommits(git: Git): Promise<number> {
  const own = ['--ignore-missing', 'HEAD', 'refs/stash', '--branches']
  return Number(await git('rev-list', '--count', ...own, '--not', '--remotes', '--tags'))
}

/** `others` may be more places that go with the branch: during a rebase, no branch holds what is checked out. */
async function countOwnCommits(git: Git, branch: string, ...others: string[]): Promise<number> {
  const going = ['--ignore-missing', `refs/heads/${branch}`, ...others]
  const staying = ['--not', `--exclude=${branch}`, '--branches', '--remotes', '--tags']
  return Number(await git('rev-list', '--count', ...going, ...staying))
}

async function listIgnored(git: Git): Promise<string[]> {
  const ignored = ['--others', '--ignored', '--exclude-standard', '--directory', '--no-empty-directory']
  const paths = entriesOf(await git('ls-files', '-z', ...ignored))
  return paths.filter(path => !INSTALLED.includes(basename(path)))
}
