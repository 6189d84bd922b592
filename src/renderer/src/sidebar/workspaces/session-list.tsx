import type { MouseEvent } from 'react'
import type { AppSettings } from '../../../../shared/records/settings'
import type { TerminalSession, Workspace } from '../../../../shared/records/workspaces'
import { ReorderList } from '../../ui/reorder/reorder-list'
import { RowBoundary } from '../row-boundary'
import { SessionItem } from '../session-row/session-item'
import type { SidebarProps } from '../sidebar-props'

/** What every list of sessions hands to its rows. */
export interface SessionListProps
  extends Pick<
    SidebarProps,
    | 'activeSessionId'
    | 'sessionStatuses'
    | 'hooksSettings'
    | 'terminalPreview'
    | 'fontSize'
    | 'splitLayout'
    | 'onSelect'
    | 'onRemoveSession'
    | 'onRenameSession'
    | 'onDragStartSession'
    | 'onDragEndSession'
  > {
  renamingSessionId: string | null
  onSessionContextMenu(event: MouseEvent, workspaceId: string, sessionId: string): void
  onRenameCancel(): void
}

interface WorkspaceSessionsProps extends SessionListProps {
  workspace: Workspace
  onReorderSessions(workspaceId: string, sessions: readonly TerminalSession[]): void
}

/** The sessions of one workspace, in the order that the person gives them. */
export function WorkspaceSessions({ workspace, onReorderSessions, ...list }: WorkspaceSessionsProps) {
  return (
    <ReorderList items={workspace.sessions} onReorder={sessions => onReorderSessions(workspace.id, sessions)}>
      {session => {
        const status = list.sessionStatuses[session.id]
        return (
          <RowBoundary of={session}>
            <SessionItem
              session={session}
              workspace={workspace}
              isActive={session.id === list.activeSessionId}
              sessionStatus={status?.status}
              awaitingInput={status?.awaitingInput}
              isClaudeCodeSession={status?.isClaudeCode}
              showStatusInSidebar={showsStatus(list.hooksSettings)}
              fontSize={list.fontSize}
              terminalPreview={list.terminalPreview}
              onSelect={list.onSelect}
              onRemove={list.onRemoveSession}
              onRename={list.onRenameSession}
              isRenaming={session.id === list.renamingSessionId}
              onContextMenu={list.onSessionContextMenu}
              onRenameCancel={list.onRenameCancel}
              isInSplit={list.splitLayout?.sessionIds.includes(session.id)}
              onDragStartSession={list.onDragStartSession}
              onDragEndSession={list.onDragEndSession}
            />
          </RowBoundary>
        )
      }}
    </ReorderList>
  )
}

function showsStatus(hooks: AppSettings['hooks'] | undefined): boolean {
  return !hooks || (hooks.enabled && hooks.claudeCode.showInSidebar)
}
