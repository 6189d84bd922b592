/*
 * Builds the parts of a session's path from the outside in, leaving out what isn't there: with
 * neither workspace nor session the list is empty.
 */
import { findWorkspace } from '../../../../shared/records/lists'
import type { SidebarFolder, TerminalSession, Workspace } from '../../../../shared/records/workspaces'

/**
 * There is at most one segment of each kind, so the kind can serve as a key when they are drawn.
 */
export interface BreadcrumbSegment {
  kind: 'folder' | 'project' | 'session'
  label: string
  isHome?: true
}

/** Where a session stands: the sidebar's folder, the workspace, the session. */
export function buildSessionBreadcrumb(
  session: TerminalSession | null | undefined,
  workspace: Workspace | null | undefined,
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
): BreadcrumbSegment[] {
  const segments: BreadcrumbSegment[] = []
  if (workspace) {
    const folder = folderOf(workspace, workspaces, folders)
    if (folder) segments.push({ kind: 'folder', label: folder.name })
    // Spreading a falsy value adds nothing, so `isHome` is either true or absent, as its type
    // demands.
    segments.push({ kind: 'project', label: workspace.name, ...(workspace.isHome && { isHome: true }) })
  }
  if (session) segments.push({ kind: 'session', label: session.name })
  return segments
}

/** A worktree is listed with its parent, so it stands in the parent's folder. */
function folderOf(
  workspace: Workspace,
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
): SidebarFolder | undefined {
  if (workspace.isPlayground) return undefined
  const parent = findWorkspace(workspaces, workspace.parentWorkspaceId ?? null)
  // The workspace's own folder comes before the parent's. An id that matches no folder gives
  // undefined, and the path starts with the workspace.
  const folderId = workspace.folderId ?? parent?.folderId
  return folders.find(folder => folder.id === folderId)
}
