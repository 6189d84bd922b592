/*
 * Puts the switch between views in front of agent sessions only; a session that isn't found gets
 * none.
 */
import { findSession } from '../../../../shared/records/lists'
import { useWindow } from '../../model/model'
import { isAgentSession, useAgentPendingVersion } from '../../model/session-view/agent-sessions'
import { SessionViewToggle } from '../../session-chat/session-view-toggle'

/** Only an agent's session has two views. */
export function ViewToggle(props: Parameters<typeof SessionViewToggle>[0]) {
  // The value isn't read here. Like any hook, it has to be called on every render.
  useAgentPendingVersion()
  const isAgents = useWindow(model => isAgentSession(findSession(model.workspaces, props.sessionId)?.session))
  return isAgents && <SessionViewToggle {...props} />
}
