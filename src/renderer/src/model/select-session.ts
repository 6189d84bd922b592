import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { changeModel } from './model'
import { withStatusSeen } from './session-status'

/** Shows a session. */
export function handleSelect(workspace: Pick<Workspace, 'id'>, session: Pick<TerminalSession, 'id'>): void {
  changeModel(({ sessionStatuses }) => ({
    activeWorkspaceId: workspace.id,
    activeSessionId: session.id,
    sessionStatuses: withStatusSeen(sessionStatuses, session.id),
  }))
}
