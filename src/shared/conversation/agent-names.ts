import type { AgentKind } from '../agents'

/** What people call the agents. */
export const CHAT_AGENT_NAMES: Readonly<Record<AgentKind, string>> = {
  claude: 'Claude',
  codex: 'Codex',
  agy: 'Antigravity',
  opencode: 'OpenCode',
}

/** In a sentence, also while nobody knows which agent it is. */
export const agentName = (agent: AgentKind | null) => (agent ? CHAT_AGENT_NAMES[agent] : 'the agent')
