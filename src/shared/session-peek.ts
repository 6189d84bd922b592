/** One look at a session, for whoever lists it beside others. */
export interface SessionPeek {
  sessionId: string
  state: 'busy' | 'idle' | 'starting' | 'exited'
  /** A question is on the screen. */
  awaitingInput: boolean
  /** The agent's own summary, else the last line worth reading. */
  lastLine: string
  lastLineIsRecap: boolean
  /** 0 when it printed nothing. */
  lastOutputAt: number
}
