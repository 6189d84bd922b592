import { findSession, findWorkspace } from '../../../shared/records/lists'
import type { CustomTemplate, Workspace } from '../../../shared/records/workspaces'
import { sortedWorkspaces } from '../model/display-order'
import { handleMoveWorkspaceToFolder, handleRemoveFolder } from '../model/edits/folders'
import { handleAddSession, handleClearSession, handleToggleSessionPin } from '../model/edits/sessions'
import { handleReloadWorktrees, handleTogglePin } from '../model/edits/workspaces'
import { handleRemoveSession } from '../model/ending/end-sessions'
import { showFailure } from '../model/message-box'
import { useWindow } from '../model/model'
import { FolderContextMenu } from './menus/folder-menu'
import { SessionContextMenu } from './menus/session-menu'
import { WorkspaceContextMenu } from './menus/workspace-menu'
import { WorktreeContextMenu } from './menus/worktree-menu'
import { closeMenu, editName, type OpenMenu } from './sidebar-state'
import { openUp } from './workspaces/folded'
import { terminateAll } from './workspaces/terminate-all'

interface SidebarMenusProps {
  menu: OpenMenu
  templates: readonly CustomTemplate[]
  onCopy(text: string, label: string): void
  onNewWorktree(parent: Workspace): void
}

/** What can be done with the row that was clicked. */
export function SidebarMenus({ menu, templates, onCopy, onNewWorktree }: SidebarMenusProps) {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const showWorktrees = useWindow(model => model.settings.showWorktrees ?? true)
  const common = { at: menu.at, onCopy, onClose: () => closeMenu(menu) }

  if (menu.kind === 'session') {
    const { session, workspace } = findSession(workspaces, menu.id) ?? {}
    if (!session || !workspace) return null
    return (
      <SessionContextMenu
        {...common}
        session={session}
        path={session.cwd || workspace.path}
        onClear={() => handleClearSession(session.id)}
        onTogglePin={() => handleToggleSessionPin(workspace.id, session.id)}
        onRename={() => editName(session.id)}
        onDelete={() => void handleRemoveSession(workspace.id, session.id)}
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
        onRename={() => editName(folder.id)}
        onDelete={() => handleRemoveFolder(folder.id)}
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
      showWorktrees={showWorktrees}
      onTogglePin={() => handleTogglePin(workspace.id)}
      onMoveToFolder={folderId => handleMoveWorkspaceToFolder(workspace.id, folderId)}
      onReloadWorktrees={reloadWorktrees}
      onTerminateAll={() => void terminateAll(workspace)}
      onAddSession={template => addSession(workspace, template)}
      onNewWorktree={() => onNewWorktree(workspace)}
    />
  )
}

async function reloadWorktrees(): Promise<void> {
  try {
    await handleReloadWorktrees()
  } catch (error) {
    await showFailure('Reload Failed', error)
  }
}

function addSession(workspace: Workspace, template?: CustomTemplate): void {
  openUp(workspace)
  const { command, name, id } = template ?? {}
  void handleAddSession(workspace.id, 'regular', undefined, command, name, id)
}
