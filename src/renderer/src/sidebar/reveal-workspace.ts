import type { Workspace } from '../../../shared/records/workspaces'

/** Scrolls to a workspace that the person just made: the sidebar lists it last, perhaps out of sight. */
export function revealWorkspace(workspace: Workspace | null): void {
  if (!workspace) return
  requestAnimationFrame(() => {
    const item = document.querySelector(`[data-workspace-item="${CSS.escape(workspace.id)}"]`)
    item?.scrollIntoView({ block: 'nearest' })
  })
}
