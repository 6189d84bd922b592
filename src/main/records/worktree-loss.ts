import type { Result } from '../../shared/records/results'
import type { WorktreeLoss } from '../../shared/records/worktree-loss'
import { isFolderInTime } from '../disk/paths'
import { askGit } from '../git'
import { type RecordStore, storedWorkspaces } from './store'

/** Looks at what removing the workspace would destroy on the disk; null when that removes nothing there. */
export async function worktreeLoss(
  store: RecordStore,
  workspaceId: string,
): Promise<Result<WorktreeLoss> | null> {
  const workspaces = storedWorkspaces(store)
  const { path, branchName, parentWorkspaceId } = workspaces.find(({ id }) => id === workspaceId) ?? {}
  const parent = workspaces.find(({ id }) => id === parentWorkspaceId)
  if (!path || !branchName || !parent) return null
  try {
    const isThere = await isFolderInTime(path)
    if (isThere === null) throw new Error(`${path} does not answer`)
    const [uncommittedFiles, commits] = await Promise.all([
      isThere ? countUncommittedFiles(path) : 0,
      isThere ? countOwnCommits(path, branchName, 'HEAD') : countOwnCommits(parent.path, branchName),
    ])
    return { success: true, data: { uncommittedFiles, commits } }
  } catch (error) {
    return { success: false, error: (error as Error).message.trim() }
  }
}

function countUncommittedFiles(folder: string): Promise<number> {
  return askGit(folder, async git => {
    // Without the lock, so that nothing an agent does there at this moment fails.
    const status = [
      '--no-optional-locks',
      'status',
      '--porcelain',
      '-z',
      '--no-renames',
      '--untracked-files=all',
    ]
    return (await git(...status)).split('\0').length - 1
  })
}

/** `others` may be more places that go with the branch: during a rebase, no branch holds what is checked out. */
function countOwnCommits(folder: string, branch: string, ...others: string[]): Promise<number> {
  return askGit(folder, async git => {
    const going = ['--ignore-missing', `refs/heads/${branch}`, ...others]
    const staying = ['--not', `--exclude=${branch}`, '--branches', '--remotes', '--tags']
    return Number(await git('rev-list', '--count', ...going, ...staying))
  })
}
