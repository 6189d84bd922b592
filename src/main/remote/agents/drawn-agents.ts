import type { AgentKind } from '../../../shared/agents'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'

/** Which agent runs in each session on another machine. No process tells it here, so what it draws does. */
export class DrawnAgents {
  /** The one that was seen last, since a question hides what tells agents apart. */
  private readonly seen = new Map<string, AgentKind>()

  constructor(
    private readonly mirror: Pick<TerminalMirror, 'drawnAgent'>,
    /** The machine can't be reached, and others have written over the agent's screen. */
    private readonly isAway: (sessionId: string) => boolean,
  ) {}

  /** Null while none is there. `recorded` is the one whose conversation the session has. */
  agentIn(sessionId: string, recorded: AgentKind | null): AgentKind | null {
    const known = this.seen.get(sessionId) ?? recorded
    if (this.isAway(sessionId)) return known
    const drawn = this.mirror.drawnAgent(sessionId, known)
    if (drawn) this.seen.set(sessionId, drawn)
    return drawn
  }

  forget(sessionId: string): void {
    this.seen.delete(sessionId)
  }
}
