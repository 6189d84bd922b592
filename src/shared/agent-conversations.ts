import type { CommandAgent } from './commands/agent-flags'

/** Another session that shows a conversation. */
export interface ConversationHolder {
  sessionId: string
  name: string
}

/** A conversation that ran in a session's folder. Times are in milliseconds since the epoch. */
export interface AgentConversationItem {
  agent: CommandAgent
  id: string
  startedAt: number
  updatedAt: number
  bytes: number
  /** The person's first words, on one line and without secrets. */
  firstMessage: string
  /** It began when the agent in front of the terminal did. */
  startedHere: boolean
  linkedTo: ConversationHolder | null
}

/** The conversations that a session can be linked to by hand, the latest first. */
export interface AgentConversationList {
  cwd: string
  /** What runs in front in the session's terminal. */
  front: {
    kind: 'none' | 'unknown' | 'shell' | 'claude' | 'codex' | 'other'
    runningId: string | null
    startedAt: number | null
  }
  /** The conversation that the session is linked to now. */
  current: { agent: CommandAgent; id: string } | null
  items: AgentConversationItem[]
  /** There may be more than were looked at or fit. */
  truncated: boolean
}

export interface ConnectConversationRequest {
  agent: CommandAgent
  id: string
  /** Also types the command that resumes the conversation; Enter is left to the person. */
  resume?: boolean
  /** Links a Codex conversation although it may not be the one that runs. */
  force?: boolean
}

export interface ConnectedConversation {
  status: 'connected'
  resumed: false
  /** The command that resumes the conversation waits in the terminal. */
  typed: boolean
  cliCommand: string
}

/** Why conversations were not listed, or one was not linked. */
export interface AgentConversationFailure {
  error: {
    code: string
    /** For the person. */
    message: string
    runningId?: string | null
    linkedTo?: ConversationHolder
  }
}
