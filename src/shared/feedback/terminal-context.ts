/** Something that happened to a terminal or to the application's pages. */
export interface TerminalLogEvent {
  kind: string
  /** ISO 8601, UTC. */
  at: string
  detail?: string
  /** How often it happened in a row, when more than once. */
  count?: number
}

/** What a report about a terminal says of it. */
export interface FeedbackTerminalContext {
  appEvents: TerminalLogEvent[]
  terminal: TerminalContext | null
}

export interface TerminalContext {
  sessionId: string
  running: boolean
  size: { cols: number; rows: number } | null
  /** Lines of history and screen. */
  historyLines: number
  lastOutputAt: string | null
  screen: 'awaiting-input' | 'busy' | 'idle'
  agentStatus: 'ready' | 'running' | 'idle' | null
  events: TerminalLogEvent[]
  /** The last lines, without secrets. */
  recentLines: string[]
  maskedCount: number
  eraseStats?: string
}
