/*
 * Connects the sidebar to the window's model. SidebarPanel subscribes to the workspaces, folders,
 * active session, statuses, width and settings and hands them down as props, together with one
 * fixed table of handlers. A change takes the way round through the model: dragging the edge calls
 * setWidth, which writes sidebarWidth, and the subscription passes the new width back. Selecting a
 * session has a step of its own for the keyboard, and adding a worktree or a playground also
 * reveals the result.
 */
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { sortedWorkspaces } from '../model/display-order'
import {
  handleCreateFolder,
  handleMoveWorkspaceToFolder,
  handleRemoveFolder,
  handleRenameFolder,
  handleSetFoldersExpanded,
  handleToggleFolderExpanded,
} from '../model/edits/folders'
import { handleReorderFolders, handleReorderSessions, handleReorderWorkspaces } from '../model/edits/orders'
import { handleAddSession, handleRenameSession, handleToggleSessionPin } from '../model/edits/sessions'
import {
  handleAddWorktreeWorkspace,
  handleCreatePlayground,
  handleReloadWorktrees,
  handleRemoveWorkspace,
  handleTogglePin,
} from '../model/edits/workspaces'
import { handleRemoveSession } from '../model/ending/end-sessions'
import { changeModel, readModel, useWindow } from '../model/model'
import { onScreenSessionIds } from '../model/on-screen'
import { handleSelect } from '../model/select-session'
import { focusTerminalInput } from '../model/session-view/input-focus'
import { openFolderInEditor } from '../open-outside'
import { addFolder } from '../sidebar/add-folder'
import { revealWorkspace } from '../sidebar/reveal-workspace'
import { Sidebar } from '../sidebar/sidebar'

/**
 * Built once when the module loads, so each render passes the same function references. It can
 * name selectFromSidebar before its declaration because function declarations are hoisted; an
 * arrow function in a const there would throw here.
 */
const HANDLERS = {
  setWidth: (sidebarWidth: number) => changeModel({ sidebarWidth }),
  onClose: () => changeModel({ isSidebarOpen: false }),
  onSelect: selectFromSidebar,

  onAddWorkspace: addFolder,
  onRemoveWorkspace: handleRemoveWorkspace,
  // The reveal needs the result of the addition, so it waits for it. If the addition rejects,
  // nothing is revealed and the caller gets the rejection.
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
  // Must be read before handleSelect, which can bring the session on screen. Asked afterwards, the
  // answer could be true for a session that has only just appeared.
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
  // Worktrees and playground count as shown while their setting is unset: undefined becomes true,
  // but a stored false stays false.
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
