import type { AgentStatus, AgentStatusSource, AgentStatusUpdate } from '../../../shared/agent-status'

export interface SessionStatusEntry {
  status: AgentStatus
  /** True unless a terminal's own screen said otherwise. */
  isClaudeCode: boolean
  source: AgentStatusSource
  awaitingInput?: boolean
}

/** By the session's id. */
export type SessionStatuses = Readonly<Record<string, SessionStatusEntry | undefined>>

/** Takes what the main process settled on. Of two updates for one terminal the later counts. */
export function withStatusUpdates(
  statuses: SessionStatuses,
  updates: readonly AgentStatusUpdate[],
): SessionStatuses {
  const next = { ...statuses }
  for (const { terminalId, status, source, awaitingInput } of updates) {
    const isClaudeCode = next[terminalId]?.isClaudeCode ?? true
    next[terminalId] = { status, isClaudeCode, source, awaitingInput }
  }
  return next
}

/** Takes what a terminal view judged from its screen; the agent's own hooks know better. */
export function withObservedStatus(
  statuses: SessionStatuses,
  sessionId: string,
  status: AgentStatus,
  isClaudeCode: boolean,
): SessionStatuses {
  const known = statuses[sessionId]
  const entry: SessionStatusEntry =
    known?.source === 'hook' ? { ...known, isClaudeCode } : { status, isClaudeCode, source: 'heuristic' }
  return { ...statuses, [sessionId]: entry }
}

/** Showing a session answers whatever its status called for. */
export function withStatusSeen(statuses: SessionStatuses, sessionId: string): SessionStatuses {
  const known = statuses[sessionId]
  return known && known.status !== 'idle'
    ? { ...statuses, [sessionId]: { ...known, status: 'idle' } }
    : statuses
}
