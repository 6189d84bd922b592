import type { AgentKind } from '../../shared/agents'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/** Which agent runs in each session on another machine. No process tells it here, so what it draws does. */
export class DrawnAgents {
  /** The one that was seen last, since a question hides what tells agents apart. */
  private readonly seen = new Map<string, AgentKind>()

  constructor(private readonly mirror: Pick<TerminalMirror, 'drawnAgent'>) {}

  /** Null while none is there. `recorded` is the one whose conversation the session has. */
  agentIn(sessionId: string, recorded: AgentKind | null): AgentKind | null {
    const drawn = this.mirror.drawnAgent(sessionId, this.seen.get(sessionId) ?? recorded)
    if (drawn) this.seen.set(sessionId, drawn)
    return drawn
  }

  forget(sessionId: string): void {
    this.seen.delete(sessionId)
  }
}
