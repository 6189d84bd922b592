/*
 * Sorts the flat list of workspaces into the places of the sidebar, keeping their order within
 * each place.
 */
import { nestedWorktreeIds } from '../../../../shared/organisation/sidebar-order'
import type { SidebarFolder, Workspace } from '../../../../shared/records/workspaces'

/** The workspaces as the sidebar groups them; worktrees stand under their parents. */
interface WorkspaceGroups {
  home: Workspace | undefined
  pinned: Workspace[]
  inFolder(folderId: string): Workspace[]
  regular: Workspace[]
  playgrounds: Workspace[]
  worktreesOf(workspaceId: string): Workspace[]
}

export function groupWorkspaces(
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
  showWorktrees = true,
): WorkspaceGroups {
  const nestedWorktrees = nestedWorktreeIds(workspaces)
  // Nested worktrees are left out here even when showWorktrees is false; they then appear in no
  // list at all instead of moving up to the top level.
  const topLevel = workspaces.filter(
    ({ id, isHome, isPlayground }) => !isHome && !isPlayground && !nestedWorktrees.has(id),
  )
  // Pinning wins over filing: a pinned workspace with folderId f is listed under pinned and not in
  // folder f.
  const unpinned = topLevel.filter(workspace => !workspace.isPinned)
  const folderIds = new Set(folders.map(folder => folder.id))
  return {
    home: workspaces.find(workspace => workspace.isHome),
    pinned: topLevel.filter(workspace => workspace.isPinned),
    inFolder: folderId => unpinned.filter(workspace => workspace.folderId === folderId),
    // One whose folder is gone must not be gone with it.
    regular: unpinned.filter(({ folderId }) => !folderId || !folderIds.has(folderId)),
    playgrounds: workspaces.filter(workspace => workspace.isPlayground),
    // Matching the parent isn't enough: a worktree that nestedWorktreeIds leaves out already
    // stands at the top level and would be listed twice.
    worktreesOf: parentId =>
      workspaces.filter(
        ({ id, parentWorkspaceId }) =>
          showWorktrees && parentWorkspaceId === parentId && nestedWorktrees.has(id),
      ),
  }
}
