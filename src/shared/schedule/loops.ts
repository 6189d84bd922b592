import type { AgentKind } from '../agents'

/** Running while its terminal prints, ready after a short silence, stopped after a long one. */
export type LoopStatus = 'running' | 'ready' | 'stopped'

/** A workspace in which an agent repeats a task. Times are in milliseconds. */
export interface LoopProject {
  id: string
  /** The workspace's name and folder when it became a loop project. */
  name: string
  path: string
  sourceWorkspaceId: string
  createdAt: number
}

/** The terminal of a loop project, which is no session. */
export interface LoopSession {
  id: string
  loopProjectId: string
  terminalId: string
  cliToolName: AgentKind
  status: LoopStatus
  statusSince: number
  loopCount: number
  lastLoopAt: number | null
  /** The last rounds, oldest first. */
  recentLoops: { index: number; at: number }[]
  startedAt: number
  /** The conversation that a restart resumes. */
  cliSessionId?: string
}

export interface LoopState {
  projects: LoopProject[]
  sessions: LoopSession[]
}
