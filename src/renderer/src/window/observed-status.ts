import type { AgentStatus } from '../../../shared/agent-status'
import { changeModel } from '../model/model'
import { withObservedStatus } from '../model/session-status'

/** A hidden terminal's screen says what Claude Code is doing in it. The main process weighs it against the rest. */
export function handleObservedStatus(sessionId: string, status: AgentStatus, isClaudeCode: boolean): void {
  window.api.reportObservedStatus(sessionId, status, 'heuristic')
  changeModel(({ sessionStatuses }) => ({
    sessionStatuses: withObservedStatus(sessionStatuses, sessionId, status, isClaudeCode),
  }))
}
