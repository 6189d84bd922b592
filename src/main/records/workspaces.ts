/*
 * Lists, adds, removes and changes the stored workspaces. Changes replace the whole list in the
 * store, built from a fresh read, so a read must not be kept across an `await` and written back
 * later. Changes to a single workspace go through `changeWorkspace`. Removing one can also delete
 * a worktree from the disk, and therefore runs inside `WorktreeChanges`.
 */
import { basename, dirname } from 'node:path'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { workspacesInLoadOrder } from '../../shared/organisation/sidebar-order'
import { filedWorkspace, pinnedWorkspace } from '../../shared/records/changes'
import { findWorkspace, withRecord } from '../../shared/records/lists'
import { inGivenOrder } from '../../shared/records/order'
import type { Result } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import { ensureHomeWorkspace } from './home-workspace'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedWorkspaces } from './store'
import type { WorktreeChanges } from './worktree-changes'
import { mayHaveWorktrees } from './worktree-sync'
import { removeWorktree, type Tell } from './worktrees'

/** Drops all that belongs to a workspace and its sessions, which are still stored. */
export type ForgetWorkspace = (workspace: Workspace) => void

export async function listWorkspaces(store: RecordStore, homeFolder: string): Promise<Workspace[]> {
  // Has to come before the read below, or a home workspace made just now would be missing from the
  // answer.
  await ensureHomeWorkspace(store, homeFolder)
  return workspacesInLoadOrder(storedWorkspaces(store))
}

/** Where the project lies that was added last: the next one is often beside it. */
export function placeOfLastProject(store: RecordStore): string | undefined {
  const projects = storedWorkspaces(store).filter(mayHaveWorktrees)
  // With projects /code/a made at 1 and /work/b made at 2, the last is /work/b and the answer
  // /work. Without projects, `at(-1)` gives undefined, which is passed on.
  const last = projects.toSorted((a, b) => a.createdAt - b.createdAt).at(-1)
  return last && dirname(last.path)
}

/** Null when the person chose no folder. */
export async function addWorkspace(
  store: RecordStore,
  pickFolder: () => Promise<string | null>,
): Promise<Result<Workspace> | null> {
  const path = await pickFolder()
  if (!path) return null
  // The root folder has an empty base name, hence 'Untitled'.
  const workspace = newWorkspace({ name: basename(path) || 'Untitled', path })
  // The list is read only now, since it may have changed while the picker was open.
  store.set('workspaces', [...storedWorkspaces(store), workspace])
  return { success: true, data: workspace }
}

/**
 * Answers false for an unknown workspace and for the home workspace, which stays. If
 * `removeWorktree` throws, the rejection reaches the caller and the workspace remains stored with
 * all that belongs to it. A refusal that it returns only leads to a notice: the workspace still
 * goes, and the answer is true.
 */
export async function removeWorkspace(
  store: RecordStore,
  changes: WorktreeChanges,
  forget: ForgetWorkspace,
  tell: Tell,
  id: string,
  deleteBranch: boolean,
): Promise<boolean> {
  const workspaces = storedWorkspaces(store)
  const workspace = workspaces.find(workspace => workspace.id === id)
  if (!workspace || workspace.isHome) return false

  // The store is updated inside the change as well, so that a sync can't bring the workspace back
  // from a list that git gave earlier.
  await changes.during(async () => {
    const parent = workspaces.find(({ id }) => id === workspace.parentWorkspaceId)
    // Without a stored parent or a branch, only the record is removed and the disk is left alone.
    if (parent && workspace.branchName) {
      const branch = deleteBranch ? workspace.branchName : null
      const refusal = await removeWorktree(parent, workspace, branch, storedWorkspaces(store))
      if (refusal) tell(folderStaysNotice(workspace.path, refusal))
    }
    // Git took its time: the workspace may have new sessions now.
    const latest = findWorkspace(storedWorkspaces(store), id)
    // Forgetting comes before the store is written, because it needs the workspace and its
    // sessions still stored. A second removal may have been faster, and then nothing is left to
    // forget.
    if (latest) forget(latest)
    store.set(
      'workspaces',
      storedWorkspaces(store).filter(workspace => workspace.id !== id),
    )
  })
  return true
}

function folderStaysNotice(path: string, reason: string): MessageBoxOptions {
  return {
    type: 'warning',
    title: 'Worktree Not Deleted',
    message: `The folder ${path} is still there.`,
    detail: `Git could not delete it: ${reason}`,
    buttons: ['OK'],
  }
}

export function reorderWorkspaces(store: RecordStore, ids: string[]): true {
  store.set('workspaces', inGivenOrder(storedWorkspaces(store), ids))
  return true
}

/** Answers whether the workspace is pinned now. */
export function togglePinWorkspace(store: RecordStore, id: string): boolean {
  const changed = changeWorkspace(store, id, workspace => pinnedWorkspace(workspace, !workspace.isPinned))
  // An unknown workspace gives false, just like one that was unpinned.
  return changed?.isPinned === true
}

/**
 * True says that the workspace exists, not that its folder is a different one now.
 */
export function moveWorkspaceToFolder(store: RecordStore, id: string, folderId?: string | null): boolean {
  return changeWorkspace(store, id, workspace => filedWorkspace(workspace, folderId)) !== null
}

/** Changes one workspace and stores it. Answers the workspace as it is now; null for an unknown one. */
export function changeWorkspace(
  store: RecordStore,
  id: string,
  change: (workspace: Workspace) => Workspace,
): Workspace | null {
  const workspaces = storedWorkspaces(store)
  const workspace = findWorkspace(workspaces, id)
  if (!workspace) return null
  // `change` must answer at once: with no wait between reading and storing, no other change can be
  // overwritten.
  const changed = change(workspace)
  store.set(
    'workspaces',
    withRecord(workspaces, id, () => changed),
  )
  return changed
}
