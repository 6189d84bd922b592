import type { SessionPeek } from '../../../shared/session-peek'
import type { AgentActivities } from '../../status/agent-activities'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'

export type SessionState = SessionPeek['state']

/** At rest for so long, a session counts as quiet. */
export const DEFAULT_QUIET_MS = 1500

interface SessionStatesDependencies {
  terminals: Pick<TerminalManager, 'hasTerminal'>
  mirror: Pick<TerminalMirror, 'hasExited' | 'asksYesOrNo'>
  activities: Pick<AgentActivities, 'read' | 'ownState' | 'restsSince'>
}

/** What goes on in a session, for those who wait for it. */
export class SessionStates {
  constructor(private readonly deps: SessionStatesDependencies) {}

  /** One look at the screen tells both. */
  read(sessionId: string, quietMs = DEFAULT_QUIET_MS): { state: SessionState; awaitingInput: boolean } {
    const activity = this.deps.activities.read(sessionId).state
    const state = this.stateOf(sessionId, activity === 'working', quietMs)
    const asks = state !== 'exited' && this.deps.mirror.asksYesOrNo(sessionId)
    return { state, awaitingInput: activity === 'waiting' || asks }
  }

  private stateOf(sessionId: string, isWorking: boolean, quietMs: number): SessionState {
    const { terminals, mirror, activities } = this.deps
    if (mirror.hasExited(sessionId)) return 'exited'
    if (!terminals.hasTerminal(sessionId)) return 'starting'
    // Something may blink beside a question for as long as it waits.
    const isQuiet =
      Date.now() - activities.restsSince(sessionId) >= quietMs || activities.ownState(sessionId) === 'waiting'
    return isQuiet && !isWorking ? 'idle' : 'busy'
  }
}
