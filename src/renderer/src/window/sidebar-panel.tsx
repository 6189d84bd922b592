import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { openFolderInEditor } from '../open-outside'
import { Sidebar } from '../sidebar/sidebar'
import { addFolder } from './add-folder'
import {
  handleCreateFolder,
  handleMoveWorkspaceToFolder,
  handleRemoveFolder,
  handleRenameFolder,
  handleSetFoldersExpanded,
  handleToggleFolderExpanded,
} from './edits/folders'
import { handleReorderFolders, handleReorderSessions, handleReorderWorkspaces } from './edits/orders'
import { handleAddSession, handleRenameSession, handleToggleSessionPin } from './edits/sessions'
import {
  handleAddWorktreeWorkspace,
  handleCreatePlayground,
  handleReloadWorktrees,
  handleRemoveWorkspace,
  handleTogglePin,
} from './edits/workspaces'
import { handleRemoveSession } from './ending/end-sessions'
import { sortedWorkspaces } from './model/display-order'
import { changeModel, readModel, useWindow } from './model/model'
import { onScreenSessionIds } from './model/on-screen'
import { revealWorkspace } from './reveal-workspace'
import { handleSelect } from './select-session'
import { focusTerminalInput } from './session-view/input-focus'

const HANDLERS = {
  setWidth: (sidebarWidth: number) => changeModel({ sidebarWidth }),
  onClose: () => changeModel({ isSidebarOpen: false }),
  onSelect: selectFromSidebar,

  onAddWorkspace: addFolder,
  onRemoveWorkspace: handleRemoveWorkspace,
  onAddWorktreeWorkspace: async (parentId: string, branchName: string) =>
    revealWorkspace(await handleAddWorktreeWorkspace(parentId, branchName)),
  onCreatePlayground: async () => revealWorkspace(await handleCreatePlayground()),
  onOpenInEditor: openFolderInEditor,
  onReloadWorktrees: handleReloadWorktrees,
  onReorderWorkspaces: handleReorderWorkspaces,
  onTogglePin: handleTogglePin,
  onMoveWorkspaceToFolder: handleMoveWorkspaceToFolder,

  onAddSession: handleAddSession,
  onRemoveSession: handleRemoveSession,
  onRenameSession: handleRenameSession,
  onReorderSessions: handleReorderSessions,
  onToggleSessionPin: handleToggleSessionPin,

  onCreateFolder: handleCreateFolder,
  onRenameFolder: handleRenameFolder,
  onRemoveFolder: handleRemoveFolder,
  onToggleFolderExpanded: handleToggleFolderExpanded,
  onSetFoldersExpanded: handleSetFoldersExpanded,
  onReorderFolders: handleReorderFolders,
}

/** A session that comes on screen takes the keyboard by itself. */
function selectFromSidebar(workspace: Workspace, session: TerminalSession): void {
  const isShown = onScreenSessionIds(readModel()).includes(session.id)
  handleSelect(workspace, session)
  if (isShown) focusTerminalInput(session.id)
}

/** The sidebar, with the window's model and what changes it. */
export function SidebarPanel() {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const activeSessionId = useWindow(model => model.activeSessionId)
  const sessionStatuses = useWindow(model => model.sessionStatuses)
  const width = useWindow(model => model.sidebarWidth)
  const settings = useWindow(model => model.settings)
  return (
    <Sidebar
      {...HANDLERS}
      workspaces={workspaces}
      folders={folders}
      activeSessionId={activeSessionId}
      sessionStatuses={sessionStatuses}
      width={width}
      hooksSettings={settings.hooks}
      terminalPreview={settings.terminalPreview}
      fontSize={settings.fontSize}
      showSessionCount={settings.showSessionCount}
      showWorktrees={settings.showWorktrees ?? true}
      showPlayground={settings.showPlayground ?? true}
    />
  )
}
