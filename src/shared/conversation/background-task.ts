/** A shell or a subagent that Claude Code runs, or ran, while the conversation went on. */
export interface BackgroundTask {
  id: string
  kind: 'shell' | 'agent'
  title: string
  /** The subagent's type; always null for a shell. */
  agent: string | null
  /** "lost": its end was never recorded, but the agent's screen no longer counts it. */
  status: 'running' | 'completed' | 'failed' | 'cancelled' | 'lost'
  /** ISO 8601 times. */
  startedAt: string | null
  endedAt: string | null
}
