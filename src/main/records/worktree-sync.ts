import type { Result, WorktreeSyncCounts } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import { KnownFolders } from '../disk/known-folders'
import { askGit, type Git, isInWorkTree } from '../git'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedWorkspaces } from './store'
import type { ForgetWorkspace } from './workspaces'
import type { WorktreeChanges } from './worktree-changes'
import { type ListedWorktree, parseWorktreeListPorcelain } from './worktree-list'

/** The worktrees of one repository by their real paths. */
type Worktrees = Map<string, ListedWorktree>

/** Makes the stored worktree workspaces follow what was done to the repositories outside the application. */
export async function syncWorktreeWorkspaces(
  store: RecordStore,
  changes: WorktreeChanges,
  forget: ForgetWorkspace,
): Promise<Result<WorktreeSyncCounts>> {
  try {
    const undisturbed = changes.watch()
    const folders = new KnownFolders()
    const paths = () => storedWorkspaces(store).map(({ path }) => path)
    const [listed] = await Promise.all([
      listAll(storedWorkspaces(store).filter(mayHaveWorktrees), folders),
      folders.learn(paths()),
    ])
    while (!folders.knows(paths())) await folders.learn(paths())
    if (!undisturbed()) throw new Error('A worktree is being made or removed. Try again when that is done.')

    for (const workspace of storedWorkspaces(store)) {
      if (worktreeOf(workspace, listed, folders) === null) forget(workspace)
    }
    const { workspaces, counts } = followWorktrees(storedWorkspaces(store), listed, folders)
    if (counts.imported + counts.removed + counts.updated > 0) store.set('workspaces', workspaces)
    return { success: true, data: counts }
  } catch (error) {
    console.error('[sync-worktree-workspaces]', error)
    return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
  }
}

const mayHaveWorktrees = (workspace: Workspace) =>
  !workspace.parentWorkspaceId && !workspace.isPlayground && !workspace.isHome

/** By parent; one that is no repository or could not be read is missing, so that its worktrees stay as they are. */
async function listAll(parents: Workspace[], folders: KnownFolders): Promise<Map<string, Worktrees>> {
  const listed = new Map<string, Worktrees>()
  await Promise.all(
    parents.map(async parent => {
      try {
        const worktrees = await askGit(parent.path, git => listWorktrees(git, folders))
        if (worktrees) listed.set(parent.id, worktrees)
      } catch (error) {
        console.warn(`[sync-worktree-workspaces] ${parent.path} was skipped:`, (error as Error).message)
      }
    }),
  )
  return listed
}

async function listWorktrees(git: Git, folders: KnownFolders): Promise<Worktrees | null> {
  if (!(await isInWorkTree(git))) return null
  const all = parseWorktreeListPorcelain(await git('worktree', 'list', '--porcelain'))
  // The checkout that the folder lies in; the folder need not be its root.
  const own = (await git('rev-parse', '--show-toplevel')).trim()
  await folders.learn([own, ...all.map(({ path }) => path)])
  const worktrees: Worktrees = new Map()
  for (const worktree of all) {
    const folder = folders.folderAt(worktree.path)
    if (folder === null) throw new Error(`${worktree.path} did not answer`)
    if (!folders.areSame(worktree.path, own)) worktrees.set(folder, worktree)
  }
  return worktrees
}

/** What git lists for a workspace: null when it was a worktree that is gone, undefined when nothing can be said. */
function worktreeOf(
  { path, parentWorkspaceId = '' }: Workspace,
  listed: ReadonlyMap<string, Worktrees>,
  folders: KnownFolders,
): ListedWorktree | null | undefined {
  const worktrees = listed.get(parentWorkspaceId)
  const folder = folders.folderAt(path)
  return worktrees && folder !== null ? (worktrees.get(folder) ?? null) : undefined
}

function followWorktrees(stored: Workspace[], listed: Map<string, Worktrees>, folders: KnownFolders) {
  const counts: WorktreeSyncCounts = { imported: 0, removed: 0, updated: 0 }
  const workspaces = stored.filter(workspace => {
    const worktree = worktreeOf(workspace, listed, folders)
    if (worktree === null) {
      counts.removed++
      return false
    }
    if (worktree?.branch && worktree.branch !== workspace.branchName) {
      workspace.branchName = worktree.branch
      counts.updated++
    }
    return true
  })

  const known = new Set(workspaces.map(({ path }) => folders.folderAt(path)))
  for (const parent of stored) {
    for (const [path, { branch }] of listed.get(parent.id) ?? []) {
      if (!branch || known.has(path)) continue
      known.add(path)
      workspaces.push(newWorkspace({ name: branch, path, parentWorkspaceId: parent.id, branchName: branch }))
      counts.imported++
    }
  }
  return { workspaces, counts }
}
