import { create } from 'zustand'
import { AGENT_KINDS } from '../../../../shared/agents'
import type { TerminalSession } from '../../../../shared/records/workspaces'

/** Sessions whose agent has started and waits for its first message; it has no conversation to link yet. */
const usePending = create<{ ids: ReadonlySet<string>; version: number }>(() => ({
  ids: new Set(),
  version: 0,
}))

/** Null when the session no longer waits. */
export function setAgentPending(sessionId: string, agent: string | null): void {
  const { ids, version } = usePending.getState()
  if (ids.has(sessionId) === (agent !== null)) return
  const next = new Set(ids)
  if (agent === null) next.delete(sessionId)
  else next.add(sessionId)
  usePending.setState({ ids: next, version: version + 1 })
}

/** Changes with every mark, so that a component which asks `isAgentSession` is drawn again. */
export function useAgentPendingVersion(): number {
  return usePending(state => state.version)
}

/** Whether the session can be shown as a chat. */
export function isAgentSession(session: TerminalSession | null | undefined): boolean {
  if (!session) return false
  return (
    (session.cliToolName !== undefined && AGENT_KINDS.includes(session.cliToolName)) ||
    session.remote?.conversation !== undefined ||
    usePending.getState().ids.has(session.id)
  )
}
