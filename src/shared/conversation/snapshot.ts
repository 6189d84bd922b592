import type { AgentKind } from '../agents'
import type { AgentPrompt } from './agent-prompt'
import type { UnsentMessage } from './chat-result'
import type { TranscriptMeta } from './metadata'
import type { ConversationTurn } from './turns'

/** However many are asked for, no snapshot holds more. */
export const MOST_TURNS = 2000

/** A session's conversation as a chat shows it. */
export interface ConversationSnapshot {
  sessionId: string
  sessionName?: string
  /** The agent's own id for the conversation; missing before it has one. */
  conversation?: string
  remoteHost?: string
  /** Missing for a remote session, and so is the home folder. */
  cwd?: string
  home?: string
  /** Folders in `cwd` whose names begin with an @. */
  atFolders?: string[]
  /** The folder that lacks the conversation which the session had before. */
  lostFrom?: string
  /** The agent is gone from the machine where it ran, and the conversation is left. */
  hasEnded?: true
  /** The agent has begun another conversation, and doesn't tell which. */
  isLeft?: true
  /** Its machine can't be reached. */
  isAway?: true
  /** The agent's turn is not over. */
  working: boolean
  /** Why the agent tries a request again, and how often it has. */
  retries?: string
  prompt: AgentPrompt | null
  /** What the agent proposes as the next message. */
  suggestion: string | null
  /** Messages that wait for the agent, the oldest first. */
  queued: { id: string; text: string }[]
  unsent: UnsentMessage[]
  /** Grows with every change that a chat shows. */
  revision: number
  meta: ConversationMeta | null
  /** The last queued message that went out as a command for the terminal's own screen. */
  terminalOpened: { id: string; command: string } | null
  agent: AgentKind | null
  /** Why there are no turns. */
  unavailable?: 'no-conversation' | 'not-found' | 'read-failed'
  /** The last turns, as many as were asked for. */
  turns: ConversationTurn[]
  totalTurns: number
  /** The beginning of a long transcript was not read. */
  truncated: boolean
}

export interface ConversationMeta extends TranscriptMeta {
  /** What runs beside the conversation; missing when nothing does. */
  background?: BackgroundCounts
}

/** Shells and agents that Claude Code runs in the background. */
export interface BackgroundCounts {
  shells: number
  agents: number
  /** How many there are of both, where it doesn't tell them apart. The others are 0 then. */
  tasks?: number
}
