import { hasMemoWords } from '../../shared/memo'
import { findWorkspace } from '../../shared/records/lists'
import type { Result, WorktreeSyncCounts } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import { KnownFolders } from '../disk/known-folders'
import { isFolderInTime } from '../disk/paths'
import { askGit, type Git, isInWorkTree } from '../git'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedWorkspaces } from './store'
import type { ForgetWorkspace } from './workspaces'
import type { WorktreeChanges } from './worktree-changes'
import { type ListedWorktree, listWorktrees } from './worktree-list'
import type { ProgramReader } from './worktree-workers'
import { placeInRepository, subFolderIn } from './worktrees'

interface KnownWorktree extends ListedWorktree {
  /** Where in it the sessions of its project begin. */
  start: Pick<Workspace, 'subFolder'>
}

/** The worktrees of one repository by their real paths. */
type Worktrees = Map<string, KnownWorktree>

interface Repositories {
  /** By the project's workspace. */
  listed: ReadonlyMap<string, Worktrees>
  folders: KnownFolders
  /** Somebody would miss the row, also without its folder: an agent may merge and remove the worktree that it works in. */
  isUsed(workspace: Workspace): boolean
}

/** Where git has the worktree of a stored workspace now. */
interface Place {
  parentWorkspaceId: string
  path: string
  branch: string | null
}

/** Makes the stored worktree workspaces follow what was done to the repositories outside the application. */
export async function syncWorktreeWorkspaces(
  store: RecordStore,
  changes: WorktreeChanges,
  forget: ForgetWorkspace,
  readPrograms: ProgramReader,
): Promise<Result<WorktreeSyncCounts>> {
  try {
    const undisturbed = changes.watch()
    const folders = new KnownFolders()
    const paths = () => storedWorkspaces(store).map(({ path }) => path)
    const [listed, programs] = await Promise.all([
      listAll(storedWorkspaces(store).filter(mayHaveWorktrees), folders),
      readPrograms(),
      folders.learn(paths()),
    ])
    while (!folders.knows(paths())) await folders.learn(paths())
    if (!undisturbed()) throw new Error('A worktree is being made or removed. Try again when that is done.')

    const stored = storedWorkspaces(store)
    const isUsed = ({ sessions }: Workspace) =>
      sessions.some(session => hasMemoWords(session) || programs === null || programs.has(session.id))
    const repositories = { listed, folders, isUsed }
    for (const workspace of stored) {
      if (placeOf(workspace, stored, repositories) === null) forget(workspace)
    }
    const { workspaces, counts } = followWorktrees(storedWorkspaces(store), repositories)
    if (counts.imported + counts.removed + counts.updated > 0) store.set('workspaces', workspaces)
    return { success: true, data: counts }
  } catch (error) {
    console.error('[sync-worktree-workspaces]', error)
    return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
  }
}

/** Whether the folder of a stored worktree is gone. Asks no git, so it takes next to no time. */
export async function lacksWorktrees(store: RecordStore): Promise<boolean> {
  for (const { path } of storedWorkspaces(store).filter(({ parentWorkspaceId }) => parentWorkspaceId)) {
    const isThere = await isFolderInTime(path)
    // Null on a network disk that doesn't answer. The next folder may lie there, too.
    if (!isThere) return isThere === false
  }
  return false
}

export const mayHaveWorktrees = (workspace: Workspace) =>
  !workspace.parentWorkspaceId && !workspace.isPlayground && !workspace.isHome

/** By parent; one that is no repository or could not be read is missing, so that its worktrees stay as they are. */
async function listAll(parents: Workspace[], folders: KnownFolders): Promise<Map<string, Worktrees>> {
  const listed = new Map<string, Worktrees>()
  await Promise.all(
    parents.map(async parent => {
      try {
        const worktrees = await askGit(parent.path, git => worktreesOf(git, folders))
        if (worktrees) listed.set(parent.id, worktrees)
      } catch (error) {
        console.warn(`[sync-worktree-workspaces] ${parent.path} was skipped:`, (error as Error).message)
      }
    }),
  )
  return listed
}

async function worktreesOf(git: Git, folders: KnownFolders): Promise<Worktrees | null> {
  if (!(await isInWorkTree(git))) return null
  const all = await listWorktrees(git)
  // The checkout that the folder lies in; the folder need not be its root.
  const project = await placeInRepository(git)
  await folders.learn([project.top, ...all.map(({ path }) => path)])
  const worktrees: Worktrees = new Map()
  for (const worktree of all) {
    const folder = folders.folderAt(worktree.path)
    if (folder === null) throw new Error(`${worktree.path} did not answer`)
    if (folders.areSame(worktree.path, project.top)) continue
    worktrees.set(folder, { ...worktree, start: await subFolderIn(worktree.path, project) })
  }
  return worktrees
}

/** Null for a worktree that is gone; undefined when nothing can be said, for what is no worktree, and while it is still used. */
function placeOf(
  workspace: Workspace,
  stored: readonly Workspace[],
  { listed, folders, isUsed }: Repositories,
): Place | null | undefined {
  const { path, branchName, parentWorkspaceId } = workspace
  const folder = folders.folderAt(path)
  if (!parentWorkspaceId || folder === null) return undefined

  // Its project was taken off the list, and may have been added again.
  if (!findWorkspace(stored, parentWorkspaceId)) {
    for (const [id, worktrees] of listed) {
      const found = worktrees.get(folder)
      if (found) return { parentWorkspaceId: id, path, branch: found.branch }
    }
    return undefined
  }
  const worktrees = listed.get(parentWorkspaceId)
  if (!worktrees) return undefined
  const found = worktrees.get(folder)
  if (found) return { parentWorkspaceId, path, branch: found.branch }
  // A branch that another worktree has switched to didn't move there.
  const isStored = (path: string) => stored.some(other => folders.folderAt(other.path) === path)
  const moved = [...worktrees].find(
    ([path, { branch }]) => branch !== null && branch === branchName && !isStored(path),
  )
  if (moved) return { parentWorkspaceId, path: moved[0], branch: moved[1].branch }
  return isUsed(workspace) ? undefined : null
}

function followWorktrees(stored: Workspace[], repositories: Repositories) {
  const { listed, folders } = repositories
  const counts: WorktreeSyncCounts = { imported: 0, removed: 0, updated: 0 }
  const workspaces = stored.flatMap(workspace => {
    const place = placeOf(workspace, stored, repositories)
    if (place === undefined) return [workspace]
    if (place === null) {
      counts.removed++
      return []
    }
    const followed = atPlace(workspace, place)
    if (followed !== workspace) counts.updated++
    return [followed]
  })

  const known = new Set(workspaces.map(({ path }) => folders.folderAt(path) ?? path))
  for (const parent of stored) {
    for (const [path, { branch, start, isPrunable }] of listed.get(parent.id) ?? []) {
      if (!branch || isPrunable || known.has(path)) continue
      known.add(path)
      const worktree = { name: branch, path, parentWorkspaceId: parent.id, branchName: branch, ...start }
      workspaces.push(newWorkspace(worktree))
      counts.imported++
    }
  }
  return { workspaces, counts }
}

/** The workspace itself when nothing changed. */
function atPlace(workspace: Workspace, { parentWorkspaceId, path, branch }: Place): Workspace {
  const branchName = branch ?? workspace.branchName
  const isSame =
    path === workspace.path &&
    branchName === workspace.branchName &&
    parentWorkspaceId === workspace.parentWorkspaceId
  if (isSame) return workspace
  const moved = (folder: string) =>
    folder === workspace.path || folder.startsWith(`${workspace.path}/`)
      ? path + folder.slice(workspace.path.length)
      : folder
  const sessions = workspace.sessions.map(session => ({
    ...session,
    cwd: moved(session.cwd),
    ...(session.cliFolder && { cliFolder: moved(session.cliFolder) }),
  }))
  return { ...workspace, path, branchName, parentWorkspaceId, sessions }
}
