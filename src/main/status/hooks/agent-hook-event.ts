/** What an agent's own hook told about a conversation. */
export interface AgentHookEvent {
  tool: 'claude' | 'codex'
  kind: AgentHookEventKind
  /** The agent's conversation. */
  cliSessionId?: string
  cwd?: string
  /** What began the conversation, such as "clear"; only with "session-start". */
  beganBy?: string
  /** The session in whose terminal the agent was started, as its environment tells: it may run in another one by now. */
  startedIn?: string
  /** When it was heard of, in milliseconds since the epoch. */
  at: number
  /** The tool that needs permission, a message, or the beginning of the answer. */
  detail?: string
}

export type AgentHookEventKind =
  'session-start' | 'turn-start' | 'turn-end' | 'permission' | 'notification' | 'session-end'
