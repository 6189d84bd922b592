import { nestedWorktreeIds } from '../../../../shared/organisation/sidebar-order'
import { findWorkspace } from '../../../../shared/records/lists'
import type { SidebarFolder, Workspace } from '../../../../shared/records/workspaces'
import { handleSetFoldersExpanded } from '../../model/edits/folders'
import { useWindow } from '../../model/model'
import { setExpandedWorkspaces, useExpandedWorkspaces } from './folded'

interface Foldable {
  workspaces: readonly Workspace[]
  folders: readonly SidebarFolder[]
  /** The open workspaces and worktrees. */
  expanded: ReadonlySet<string>
  showWorktrees: boolean
}

/** What is open in the sidebar. */
interface OpenState {
  workspaceIds: string[]
  folderIds: string[]
}

/** Whether the person sees anything open. */
export function isAnythingOpen({ workspaces, folders, expanded, showWorktrees }: Foldable): boolean {
  const nested = nestedWorktreeIds(workspaces)
  const isVisible = (workspace: Workspace): boolean => {
    const parent = nested.has(workspace.id) && findWorkspace(workspaces, workspace.parentWorkspaceId ?? null)
    if (parent) return showWorktrees && expanded.has(parent.id) && isVisible(parent)
    const { folderId, isPinned, isHome, isPlayground } = workspace
    if (!folderId || isPinned || isHome || isPlayground) return true
    return folders.some(folder => folder.id === folderId && folder.isExpanded)
  }
  return (
    folders.some(folder => folder.isExpanded) ||
    workspaces.some(workspace => expanded.has(workspace.id) && isVisible(workspace))
  )
}

/** What to open again: what was open before, as far as it is still there, else everything. */
export function toReopen(
  before: OpenState | null,
  workspaces: readonly { id: string }[],
  folders: readonly { id: string }[],
): OpenState {
  const all: OpenState = {
    workspaceIds: workspaces.map(({ id }) => id),
    folderIds: folders.map(({ id }) => id),
  }
  if (!before) return all
  const kept: OpenState = {
    workspaceIds: before.workspaceIds.filter(id => all.workspaceIds.includes(id)),
    folderIds: before.folderIds.filter(id => all.folderIds.includes(id)),
  }
  return kept.workspaceIds.length + kept.folderIds.length > 0 ? kept : all
}

/** What was open before everything was folded away. It outlives the view, which others take the place of. */
let before: OpenState | null = null

/** Folds everything away, and brings back what was open before. */
export function useSidebarCollapseAll() {
  const workspaces = useWindow(model => model.workspaces)
  const folders = useWindow(model => model.folders)
  const showWorktrees = useWindow(model => model.settings.showWorktrees ?? true)
  const expanded = useExpandedWorkspaces()
  const anyExpanded = isAnythingOpen({ workspaces, folders, expanded, showWorktrees })

  const collapse = () => {
    const folderIds = folders.filter(folder => folder.isExpanded).map(({ id }) => id)
    before = { workspaceIds: [...expanded], folderIds }
    setExpandedWorkspaces(() => false)
    void handleSetFoldersExpanded(folderIds, false)
  }
  const expand = () => {
    const { workspaceIds, folderIds } = toReopen(before, workspaces, folders)
    before = null
    setExpandedWorkspaces(id => workspaceIds.includes(id))
    void handleSetFoldersExpanded(folderIds, true)
  }
  return { anyExpanded, toggleCollapseAll: anyExpanded ? collapse : expand }
}
