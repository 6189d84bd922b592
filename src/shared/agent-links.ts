import { AGENT_KINDS, type AgentKind } from './agents'

/** A conversation found for a terminal. */
export interface DetectedCliSession {
  terminalId: string
  cliToolName: AgentKind
  cliSessionId: string
  /** What starts the agent again, without the part that names the conversation. */
  baseCommand: string
  /** Where the agent runs, if that isn't where the session's terminal starts. */
  folder?: string | undefined
}

/** A start command that was given a conversation id of ours. */
export interface CommandRewrite {
  command: string
  cliSessionId: string
  cliToolName: AgentKind
  baseCommand: string
}

/** A session's link to its agent conversation, as the windows hear of it; without an id, it has none any more. */
export interface CliSessionNotice {
  workspaceId: string
  sessionId: string
  cliSessionId?: string
  cliToolName?: AgentKind
  cliCommand?: string
}

/** A started agent whose conversation has no id yet; null once it has one or the wait ended. */
export interface AgentPending {
  sessionId: string
  agent: AgentKind | null
}

export interface SessionRestoreBlocked {
  sessionId: string
  message: string
}

export type AgentCliState = 'installed' | 'missing' | 'unknown'
export type AgentCliStatuses = Record<AgentKind, AgentCliState>

export const unknownAgentCliStatuses = () =>
  Object.fromEntries(AGENT_KINDS.map(agent => [agent, 'unknown'])) as AgentCliStatuses
