import type { Broadcast } from '../../bridge/types'
import type { AgentPending } from '../../shared/agent-links'
import type { AgentKind } from '../../shared/agents'

/** Tells the windows which sessions have an agent that waits for its first message: they can be shown as chats, too. */
export class PendingAgents {
  private readonly agents = new Map<string, AgentKind>()

  constructor(private readonly broadcast: Broadcast) {}

  agentIn(sessionId: string): AgentKind | undefined {
    return this.agents.get(sessionId)
  }

  list(): AgentPending[] {
    return Array.from(this.agents, ([sessionId, agent]) => ({ sessionId, agent }))
  }

  /** These are all the sessions in which an agent of this kind waits. */
  readonly note = (agent: AgentKind, sessionIds: ReadonlySet<string>): void => {
    for (const [sessionId, known] of this.agents) {
      if (known !== agent || sessionIds.has(sessionId)) continue
      this.agents.delete(sessionId)
      this.broadcast('agentPending', { sessionId, agent: null })
    }
    for (const sessionId of sessionIds) {
      if (this.agents.get(sessionId) === agent) continue
      this.agents.set(sessionId, agent)
      this.broadcast('agentPending', { sessionId, agent })
    }
  }
}
