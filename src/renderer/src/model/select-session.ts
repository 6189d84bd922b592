import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { changeModel, readModel } from './model'
import { onScreenSessionIds } from './on-screen'
import { withStatusSeen } from './session-status'
import { focusTerminalInput } from './session-view/input-focus'

/** Shows a session. */
export function handleSelect(workspace: Pick<Workspace, 'id'>, session: Pick<TerminalSession, 'id'>): void {
  changeModel(({ sessionStatuses }) => ({
    activeWorkspaceId: workspace.id,
    activeSessionId: session.id,
    sessionStatuses: withStatusSeen(sessionStatuses, session.id),
  }))
}

/** Shows a session that the person chose, and gives it the keyboard. */
export function chooseSession(workspaceId: string, sessionId: string): void {
  const isShown = onScreenSessionIds(readModel()).includes(sessionId)
  handleSelect({ id: workspaceId }, { id: sessionId })
  // One that comes on screen takes the keyboard by itself.
  if (isShown) focusTerminalInput(sessionId)
}
