import type { AgentStatus } from '../../../../shared/agent-status'
import type { CountedState, ScreenStatusRow } from '../../../../shared/session-screen-status'
import { screenStatusTitle } from './status-words'

interface StatusBadge {
  state: CountedState
  title: string
  /** Draws the eye: the session wants the person. */
  ring?: boolean
  pulsing?: boolean
}

export interface SessionStatusFacts {
  /** The session on screen shows for itself what it does. */
  isActive: boolean
  screen: ScreenStatusRow
  /** What the agent reported about itself; it stands in while the screens are not being read. */
  sessionStatus?: AgentStatus | 'error'
  awaitingInput?: boolean
  isClaudeCodeSession?: boolean
  showStatusInSidebar?: boolean
}

const AGENT_BADGES: Readonly<Record<AgentStatus | 'error', StatusBadge | null>> = {
  idle: null,
  running: { state: 'working', title: 'Running (output being generated)', pulsing: true },
  ready: { state: 'waiting', title: 'Ready (waiting for input)' },
  error: { state: 'error', title: 'Error occurred' },
}

const AWAITING_INPUT: StatusBadge = {
  state: 'waiting',
  title: 'Waiting for you (approval or input needed)',
  ring: true,
  pulsing: true,
}

/** The dot at the end of a session's row; null for none. */
export function getSessionStatusBadge(facts: SessionStatusFacts): StatusBadge | null {
  const { isActive, screen, sessionStatus, showStatusInSidebar = true } = facts
  if (isActive) return null
  if (screen.enabled) {
    const { status } = screen
    if (!status || status.state === 'idle') return null
    return { state: status.state, title: screenStatusTitle(status), ring: status.state !== 'working' }
  }
  if (!showStatusInSidebar || !facts.isClaudeCodeSession || !sessionStatus || sessionStatus === 'idle') {
    return null
  }
  return facts.awaitingInput ? AWAITING_INPUT : AGENT_BADGES[sessionStatus]
}
