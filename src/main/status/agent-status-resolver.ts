import type { AgentStatusUpdate } from '../../shared/agent-status'

/** What the agents in the terminals are doing. Nothing reports it yet. */
export class AgentStatusResolver {
  snapshot(): AgentStatusUpdate[] {
    return []
  }

  /** Null for a terminal that nothing is known of. */
  getStatus(_terminalId: string): AgentStatusUpdate | null {
    return null
  }
}
