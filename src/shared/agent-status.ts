/** What an agent in a terminal is doing, as the strongest source says. */
export interface AgentStatusUpdate {
  terminalId: string
  status: AgentStatus
  source: AgentStatusSource
  detail?: string
  awaitingInput?: boolean
  at: number
}

export type AgentStatus = 'running' | 'ready' | 'idle'

/** Reported by the agent's hooks, read from the terminal's title, or judged from its screen. */
export type AgentStatusSource = 'hook' | 'osc' | 'heuristic'
