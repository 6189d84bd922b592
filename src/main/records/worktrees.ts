import { basename, dirname, join } from 'node:path'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { withRecord } from '../../shared/records/lists'
import type { Result, WorktreeErrorType } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import { trimName } from '../../shared/text/clean-line'
import { KnownFolders } from '../disk/known-folders'
import { exists, isFolderInTime } from '../disk/paths'
import { askGit, type Git, git, isInWorkTree, runGit } from '../git'
import { folderFromSettings } from './folder-from-settings'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'
import { listedAt } from './worktree-list'
import { findOthersInside } from './worktree-loss'
import { isClaudesLock } from './worktree-workers'

/** Tells the person, who need not answer. */
export type Tell = (notice: MessageBoxOptions) => void

/** Checks out a new branch beside the parent workspace's repository and stores a workspace for it. */
export async function addWorktreeWorkspace(
  store: RecordStore,
  tell: Tell,
  homeFolder: string,
  parentWorkspaceId: string,
  branchName: string,
): Promise<Result<Workspace, WorktreeErrorType>> {
  const parent = storedWorkspaces(store).find(workspace => workspace.id === parentWorkspaceId)
  if (!parent) return refusal('Parent workspace not found')
  try {
    await exists(parent.path)
    const gitThere = (...args: string[]) => git(parent.path, ...args)
    if (!(await isInWorkTree(gitThere))) return refusal('Not a git repository', 'NOT_A_REPO')
    // Git takes one that nobody can see.
    if (trimName(branchName) === '') return refusal(`'${branchName}' is not a valid branch name`)
    await gitThere('check-ref-format', '--branch', branchName)
    const branches = await gitThere('for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads')
    if (branches.split('\n').includes(branchName)) {
      return refusal(`Branch '${branchName}' already exists`, 'BRANCH_EXISTS')
    }
    if ((await gitThere('rev-list', '--max-count=1', '--all')) === '') {
      return refusal('The repository has no commit yet, and a worktree begins with one.')
    }
    const repository = await placeInRepository(gitThere)
    const worktreesFolder = folderFromSettings(storedSettings(store).worktreePath, homeFolder)
    const path = worktreeFolder(parent, repository, branchName, worktreesFolder)
    if ((await exists(path)) || foldersBeingMade.has(path))
      return refusal(`Worktree path '${path}' already exists`, 'WORKTREE_EXISTS')
    foldersBeingMade.add(path)
    await checkOut(parent, branchName, path, tell).finally(() => foldersBeingMade.delete(path))
    const current = (await gitThere('branch', '--show-current')).trim()
    const worktree = newWorkspace({
      name: branchName,
      path,
      parentWorkspaceId,
      branchName,
      baseBranch: current || 'main',
      ...(await subFolderIn(path, repository)),
    })
    return { success: true, data: await storeWorktree(store, worktree) }
  } catch (error) {
    console.error('Failed to create worktree:', error)
    return refusal((error as Error).message.replace(/^fatal: /, ''))
  }
}

/** Of two worktrees that are made in one folder at the same moment, git calls both made. */
const foldersBeingMade = new Set<string>()

async function checkOut(parent: Workspace, branchName: string, path: string, tell: Tell): Promise<void> {
  await git(parent.path, 'branch', '--', branchName)
  try {
    const command = ['worktree', 'add', '--quiet', '--', path, branchName]
    await runGit(parent.path, command, { place: path })
  } catch (error) {
    if (!(await holdsBranch(path, branchName))) {
      // Or the name would be taken when the person tries again.
      await inRepository(parent, 'delete branch', ['branch', '-d', '--', branchName])
      throw error
    }
    // Git takes back what it could not finish, but nothing when a hook fails afterwards.
    tell(hookFailedNotice(branchName, (error as Error).message))
  }
}

/** Where the row of a former worktree in that folder was kept, it becomes this one's. */
async function storeWorktree(store: RecordStore, worktree: Workspace): Promise<Workspace> {
  const folders = new KnownFolders()
  const rows = storedWorkspaces(store).filter(({ parentWorkspaceId }) => parentWorkspaceId)
  await folders.learn([worktree, ...rows].map(({ path }) => path))
  const workspaces = storedWorkspaces(store)
  const former = workspaces.find(
    ({ id, path }) => rows.some(row => row.id === id) && folders.areSame(path, worktree.path),
  )
  if (!former) {
    store.set('workspaces', [...workspaces, worktree])
    return worktree
  }
  const { id, createdAt } = former
  const row = { ...former, ...worktree, id, createdAt, sessions: [...worktree.sessions, ...former.sessions] }
  store.set(
    'workspaces',
    withRecord(workspaces, id, () => row),
  )
  return row
}

/** False also for a folder that somebody else has made there meanwhile. */
const holdsBranch = (path: string, branchName: string) =>
  askGit(path, async git => (await git('branch', '--show-current')).trim() === branchName).catch(() => false)

/**
 * Removes a worktree's folder and, if asked to, its branch; answers why the folder is still there, or null. Throws, and leaves
 * everything as it is, when others lie in it or somebody has locked it, whoever has looked before, and when git refuses.
 */
export async function removeWorktree(
  parent: Workspace,
  worktree: Workspace,
  branchToDelete: string | null,
  workspaces: readonly Workspace[],
): Promise<string | null> {
  let others: string[]
  let lock: string | undefined
  try {
    await Promise.all([exists(parent.path), exists(worktree.path)])
    others = await askGit(parent.path, git => findOthersInside(git, worktree, workspaces))
    lock = (await askGit(parent.path, git => listedAt(git, worktree.path)))?.lock
  } catch (error) {
    return (error as Error).message
  }
  if (others.length > 0)
    throw new Error(`Nothing was deleted, since its folder also holds ${others.join(', ')}`)
  if (lock !== undefined && !isClaudesLock(lock))
    throw new Error(`Nothing was deleted, since it is locked${lock && `: ${lock}`}`)
  const force = lock === undefined ? ['--force'] : ['--force', '--force']
  const remove = ['worktree', 'remove', ...force, '--', worktree.path]
  const refusal = await inRepository(parent, 'remove worktree', remove, worktree.path)
  if (refusal && (await askGit(parent.path, git => listedAt(git, worktree.path))))
    throw new Error(`Git could not delete it: ${refusal}`)
  if (branchToDelete) await inRepository(parent, 'delete branch', ['branch', '-D', '--', branchToDelete])
  // A disk that is gone may come back with the folder.
  return (await exists(worktree.path).catch(() => true)) ? refusal : null
}

/** Answers why git refused, or null. */
async function inRepository(
  parent: Workspace,
  purpose: string,
  command: string[],
  place?: string,
): Promise<string | null> {
  try {
    await runGit(parent.path, command, { place })
    return null
  } catch (error) {
    const { message } = error as Error
    console.error(`Failed to ${purpose}:`, message)
    return message
  }
}

/** Where a project lies in its repository. */
interface PlaceInRepository {
  top: string
  /** Empty when the project is the whole repository. */
  subFolder: string
}

export async function placeInRepository(git: Git): Promise<PlaceInRepository> {
  const [top = '', prefix = ''] = (await git('rev-parse', '--show-toplevel', '--show-prefix')).split('\n')
  return { top, subFolder: prefix.replace(/\/$/, '') }
}

/** The fields of a worktree's workspace whose sessions begin where the project is; the branch may lack that folder. */
export async function subFolderIn(
  worktree: string,
  { subFolder }: PlaceInRepository,
): Promise<Pick<Workspace, 'subFolder'>> {
  return subFolder && (await isFolderInTime(join(worktree, subFolder))) ? { subFolder } : {}
}

/** Never within the repository, where it would be a change of its own. */
function worktreeFolder(
  parent: Workspace,
  { top, subFolder }: PlaceInRepository,
  branchName: string,
  worktreesFolder: string | null,
): string {
  const folderName = branchName.replaceAll('/', '-')
  if (worktreesFolder) return join(worktreesFolder, parent.name, folderName)
  const [folder, name] = subFolder ? [top, basename(top)] : [parent.path, parent.name]
  return join(dirname(folder), `${name}-worktrees`, folderName)
}

function hookFailedNotice(branchName: string, words: string): MessageBoxOptions {
  return {
    type: 'warning',
    title: 'Worktree Created',
    message: `The worktree ${branchName} is there, but the repository's hook for new checkouts failed.`,
    detail: words,
    buttons: ['OK'],
  }
}

function refusal(error: string, errorType: WorktreeErrorType = 'UNKNOWN_ERROR') {
  return { success: false as const, error, errorType }
}
