/** The agent programs that Orvane knows, by the name stored with a session. */
export type AgentKind = 'claude' | 'codex' | 'agy' | 'opencode'

export const AGENT_KINDS: readonly AgentKind[] = ['claude', 'codex', 'agy', 'opencode']
