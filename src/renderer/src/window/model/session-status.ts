import type { AgentStatus, AgentStatusSource, AgentStatusUpdate } from '../../../../shared/agent-status'
import type { WindowModel } from './model'

export interface SessionStatusEntry {
  status: AgentStatus
  /** True unless a terminal's own screen said otherwise. */
  isClaudeCode: boolean
  source: AgentStatusSource
  awaitingInput?: boolean
}

type Statuses = WindowModel['sessionStatuses']

/** Takes what the main process settled on. Of two updates for one terminal the later counts. */
export function withStatusUpdates(statuses: Statuses, updates: readonly AgentStatusUpdate[]): Statuses {
  const next = { ...statuses }
  for (const { terminalId, status, source, awaitingInput } of updates) {
    const isClaudeCode = next[terminalId]?.isClaudeCode ?? true
    next[terminalId] = { status, isClaudeCode, source, awaitingInput }
  }
  return next
}

/** Takes what a terminal view judged from its screen; the agent's own hooks know better. */
export function withObservedStatus(
  statuses: Statuses,
  sessionId: string,
  status: AgentStatus,
  isClaudeCode: boolean,
): Statuses {
  const known = statuses[sessionId]
  const entry: SessionStatusEntry =
    known?.source === 'hook' ? { ...known, isClaudeCode } : { status, isClaudeCode, source: 'heuristic' }
  return { ...statuses, [sessionId]: entry }
}

/** Showing a session answers whatever its status called for. */
export function withStatusSeen(statuses: Statuses, sessionId: string): Statuses {
  const known = statuses[sessionId]
  return known && known.status !== 'idle'
    ? { ...statuses, [sessionId]: { ...known, status: 'idle' } }
    : statuses
}
