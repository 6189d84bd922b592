import type { AgentStatus, AgentStatusSource, AgentStatusUpdate } from '../../../shared/agent-status'

interface SessionStatusEntry {
  status: AgentStatus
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
    next[terminalId] = { status, source, awaitingInput }
  }
  return next
}

/** Leaves out sessions that are gone. */
export const withoutStatuses = (statuses: SessionStatuses, ids: ReadonlySet<string>): SessionStatuses =>
  Object.fromEntries(Object.entries(statuses).filter(([id]) => !ids.has(id)))

/** Showing a session answers whatever its status called for. */
export function withStatusSeen(statuses: SessionStatuses, sessionId: string): SessionStatuses {
  const known = statuses[sessionId]
  return known && known.status !== 'idle'
    ? { ...statuses, [sessionId]: { ...known, status: 'idle' } }
    : statuses
}
