import type { ReactNode } from 'react'
import type { SessionRelation } from '../../../shared/organisation/relations'
import type { AppSettings } from '../../../shared/records/settings'
import type { SidebarFolder, TerminalSession, Workspace } from '../../../shared/records/workspaces'
import type { Landing } from '../model/ending/landing'
import type { SessionStatusEntry } from '../model/session-status'

/**
 * What the sidebar shows, and the window's handlers for what people do in it. It changes no record itself. What is
 * optional needs a part of the system that may not be there; its rows and buttons are then left out.
 */
export interface SidebarProps {
  /** In the window's display order, hidden sessions included. */
  workspaces: readonly Workspace[]
  folders: readonly SidebarFolder[]
  sessionRelations?: readonly SessionRelation[]
  activeSessionId: string | null
  splitLayout?: { sessionIds: readonly string[] } | null
  sessionStatuses: Readonly<Record<string, SessionStatusEntry | undefined>>
  hooksSettings?: AppSettings['hooks']
  terminalPreview?: AppSettings['terminalPreview']
  fontSize?: number
  showSessionCount?: boolean
  showWorktrees?: boolean
  showPlayground?: boolean
  /** The templates are read again when the settings close. */
  settingsOpen?: boolean
  width: number
  setWidth(pixels: number): void
  onClose(): void

  onSelect(workspace: Workspace, session: TerminalSession): void
  onDragStartSession?(sessionId: string): void
  onDragEndSession?(): void

  onAddWorkspace(): void
  onRemoveWorkspace(workspaceId: string): void
  onAddWorktreeWorkspace(parentWorkspaceId: string, branchName: string): void
  onCreatePlayground(): void
  onOpenInEditor(path: string): void
  /** Rejects with a sentence for the person. */
  onReloadWorktrees(): Promise<void>
  onReorderWorkspaces(workspaces: readonly Workspace[]): void
  onTogglePin(workspaceId: string): void
  onMoveWorkspaceToFolder(workspaceId: string, folderId: string | null): void

  onAddSession(
    workspaceId: string,
    type: 'regular',
    branchName?: string,
    initialCommand?: string,
    sessionName?: string,
    templateId?: string,
  ): Promise<TerminalSession | null>
  onRemoveSession(
    workspaceId: string,
    sessionId: string,
    skipConfirm?: boolean,
    landing?: Landing,
  ): Promise<void>
  onRenameSession(workspaceId: string, sessionId: string, name: string): void
  onReorderSessions(workspaceId: string, sessions: readonly TerminalSession[]): void
  onToggleSessionPin(workspaceId: string, sessionId: string): void

  onCreateFolder(name: string): void
  onRenameFolder(folderId: string, name: string): void
  onRemoveFolder(folderId: string): void
  onToggleFolderExpanded(folderId: string): void
  onSetFoldersExpanded(folderIds: readonly string[], expanded: boolean): void
  onReorderFolders(folders: readonly SidebarFolder[]): void

  inboxSlot?: ReactNode
  footerSlot?: ReactNode
}
