import type { AgentStatusUpdate } from '../../shared/agent-status'
import type { ScreenState } from '../../shared/session-screen-status'
import type { OwnState } from '../agent-programs/agent-program'
import type { ScreenStatus } from '../agent-programs/screen/screen-status'

/** What an agent does, whether or not anybody has seen that it finished. */
export interface AgentActivity {
  state: Exclude<ScreenState, 'done'>
  /** What a waiting agent asks, if that is known. */
  question?: string
  error?: string
}

/** Everything that tells of one agent. Times are in milliseconds since the epoch, 0 for never. */
export interface AgentSigns {
  screen: ScreenStatus
  /** What the agent says of itself; null while it says nothing. It may say that it is idle while it shows something else. */
  says: OwnState['state'] | null
  /** What the agent's hooks told last. */
  told: AgentStatusUpdate | null
  lastOutputAt: number
  /** When the screen was last seen to show work, and when a question. */
  workSeenAt: number
  questionSeenAt: number
  /** Since when the screen shows an input box that waits, and nothing else; null while it doesn't. */
  atRestSince: number | null
  /** The agent has ended and left its screen behind. */
  isShellInFront(): boolean
  /** The API error that the last turn ended in. */
  lastTurnError(): string | null
  /** Sub-agents go on behind its answer. */
  subAgentsWork(): boolean
}

/** Hooks say nothing of a turn that was stopped: after so long a silence it has ended ... */
const SILENCE_MS = 10_000
/** ... or once the agent's input box has waited for so long, and for so long when the agent itself says that it rests. */
const REST_MS = 2_000
const SAID_REST_MS = 500
/** An agent may draw its spinner a moment longer when it has begun to ask. */
const LAST_SPINNER_MS = 2_000

/** Claude Code says this when nobody has typed for a minute after a turn. It asks nothing. */
const IDLE_REMINDER = 'Claude is waiting for your input'

const IDLE: AgentActivity = { state: 'idle' }

/**
 * Decides what an agent does, for everybody who shows it, counts it or waits for it. That it works or waits, it knows best
 * itself. Then the screen is believed: what a hook told may have ended since without another word.
 */
export function judgeAgent(signs: AgentSigns, now: number): AgentActivity {
  const { busy, question } = signs.screen
  const told = stillTold(signs, now)
  if (signs.says === 'working') return { state: 'working' }
  if (signs.says === 'waiting')
    return waiting(question ?? (told === 'waiting' ? signs.told?.detail : undefined))
  if ((busy || question !== null || told) && signs.isShellInFront()) return IDLE
  if (busy) return { state: 'working' }
  if (question !== null) return waiting(question)
  const error = signs.lastTurnError()
  if (error !== null) return { state: 'error', error }
  if (told === 'waiting') return waiting(signs.told?.detail)
  return told || signs.subAgentsWork() ? { state: 'working' } : IDLE
}

const waiting = (question: string | undefined): AgentActivity =>
  question ? { state: 'waiting', question } : { state: 'waiting' }

/** What is left of the hooks' last word. */
function stillTold({ told, ...signs }: AgentSigns, now: number): 'working' | 'waiting' | null {
  if (told?.source !== 'hook' || told.detail === IDLE_REMINDER) return null
  const restMs = signs.says === 'idle' ? SAID_REST_MS : REST_MS
  if (signs.atRestSince !== null && now - Math.max(signs.atRestSince, told.at) >= restMs) return null
  if (told.awaitingInput) {
    const isAnswered = signs.questionSeenAt > told.at || signs.workSeenAt > told.at + LAST_SPINNER_MS
    if (!isAnswered) return 'waiting'
    // The turn goes on, as if it had just begun.
  } else if (told.status !== 'running') return null
  const sinceLastSign = now - Math.max(signs.lastOutputAt, told.at)
  // Less than none where the clock was set back: then the screen alone tells.
  return sinceLastSign < 0 || sinceLastSign > SILENCE_MS ? null : 'working'
}
