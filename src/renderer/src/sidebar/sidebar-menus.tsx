import { findSession, findWorkspace } from '../../../shared/records/lists'
import type { CustomTemplate, Workspace } from '../../../shared/records/workspaces'
import { showFailure } from '../model/message-box'
import type { MenuPoint } from '../ui/menu-point'
import { FolderContextMenu } from './menus/folder-menu'
import { SessionContextMenu } from './menus/session-menu'
import { WorkspaceContextMenu } from './menus/workspace-menu'
import { WorktreeContextMenu } from './menus/worktree-menu'
import type { SidebarProps } from './sidebar-props'
import { terminateAll } from './workspaces/terminate-all'

/** The menu that is open, and what it is about. */
export interface OpenMenu {
  kind: 'workspace' | 'worktree' | 'session' | 'folder'
  id: string
  at: MenuPoint
}

interface SidebarMenusProps {
  menu: OpenMenu
  sidebar: SidebarProps
  templates: readonly CustomTemplate[]
  onCopy(text: string, label: string): void
  onRename(id: string): void
  onNewWorktree(parent: Workspace): void
  /** Something new is about to be listed in the workspace. */
  onOpenUp(workspace: Workspace): void
  onClose(): void
}

export function SidebarMenus({ menu, sidebar, templates, onCopy, onClose, ...on }: SidebarMenusProps) {
  const { workspaces, folders } = sidebar
  const common = { at: menu.at, onCopy, onClose }

  const reloadWorktrees = async () => {
    try {
      await sidebar.onReloadWorktrees()
    } catch (error) {
      await showFailure('Reload Failed', error)
    }
  }
  const addSession = (workspace: Workspace, template?: CustomTemplate) => {
    on.onOpenUp(workspace)
    const { command, name, id } = template ?? {}
    void sidebar.onAddSession(workspace.id, 'regular', undefined, command, name, id)
  }

  if (menu.kind === 'session') {
    const { session, workspace } = findSession(workspaces, menu.id) ?? {}
    if (!session || !workspace) return null
    return (
      <SessionContextMenu
        {...common}
        session={session}
        path={session.cwd || workspace.path}
        onClear={() => window.api.clearTerminal(session.id)}
        onTogglePin={() => sidebar.onToggleSessionPin(workspace.id, session.id)}
        onRename={() => on.onRename(session.id)}
        onDelete={() => void sidebar.onRemoveSession(workspace.id, session.id)}
      />
    )
  }
  if (menu.kind === 'folder') {
    const folder = folders.find(folder => folder.id === menu.id)
    if (!folder) return null
    return (
      <FolderContextMenu
        {...common}
        folder={folder}
        onRename={() => on.onRename(folder.id)}
        onDelete={() => sidebar.onRemoveFolder(folder.id)}
      />
    )
  }

  const workspace = findWorkspace(workspaces, menu.id)
  if (!workspace) return null
  if (menu.kind === 'worktree') {
    return (
      <WorktreeContextMenu
        {...common}
        workspace={workspace}
        templates={templates}
        onReloadWorktrees={reloadWorktrees}
        onAddSession={template => addSession(workspace, template)}
      />
    )
  }
  return (
    <WorkspaceContextMenu
      {...common}
      workspace={workspace}
      templates={templates}
      folders={folders}
      showWorktrees={sidebar.showWorktrees ?? true}
      onTogglePin={() => sidebar.onTogglePin(workspace.id)}
      onMoveToFolder={folderId => sidebar.onMoveWorkspaceToFolder(workspace.id, folderId)}
      onReloadWorktrees={reloadWorktrees}
      onTerminateAll={() => void terminateAll(workspace, sidebar.onRemoveSession)}
      onAddSession={template => addSession(workspace, template)}
      onNewWorktree={() => on.onNewWorktree(workspace)}
    />
  )
}
