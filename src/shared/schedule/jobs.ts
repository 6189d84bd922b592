import type { AgentThatCan } from '../agents'
import type { MissedRunSetting } from './missed-runs'

/** The creator of the jobs that people make in the window. All others come through the control API. */
export const CRON_MADE_IN_WINDOW = 'app'

/** A prompt that starts at its times. Times are in milliseconds. */
export interface AutocronJob {
  id: string
  name: string
  enabled: boolean
  schedule: string
  /** Opens a session of its own for each run, or types into the running terminal of a loop. */
  mode: 'new' | 'attach'
  /** For "new": a start command or a template's name, never both, and the folder. */
  agent?: string
  template?: string
  cwd?: string
  /** For "attach". */
  loopProjectId?: string
  prompt: string
  missed: MissedRunSetting
  createdAt: number
  updatedAt: number
  createdBy: string
}

/** What resumes the conversation of a session that was closed. */
export interface RunConversation {
  agent: AgentThatCan<'keepFlags'>
  id: string
  cwd: string
  name: string
  /** The saved start command. */
  command?: string
}

export interface AutocronRun {
  id: string
  cronId: string
  /** When it was due; for a run by hand, when it was asked for. */
  plannedAt: number
  at: number
  trigger: 'scheduled' | 'manual' | 'caught-up'
  /** Kept as "starting" until its prompt was sent, or could not be. */
  status: 'starting' | 'started' | 'failed' | 'missed'
  /** How many earlier runs this one stands for. */
  missedCount: number
  note?: string
  /** The session that was opened, or the loop's terminal. */
  sessionId?: string
  /** Since when the agent in its session has nothing left to do. */
  restsSince?: number
  /** When its session was closed because nobody needed it any more. */
  closedAt?: number
  conversation?: RunConversation
}

/** What a person or an agent says of a job. Nothing of it is checked yet. */
export type AutocronInput = { [Field in JobField]?: unknown }
type JobField = Exclude<keyof AutocronJob, 'id' | 'createdAt' | 'updatedAt' | 'createdBy'>

export interface AutocronJobView extends AutocronJob {
  nextRunAt: number | null
  lastRun: AutocronRun | null
  /** Why it can't run, in one sentence. */
  problem?: string
  /** It was made over the control API, which is off. */
  apiOff?: true
}

export interface AutocronState {
  crons: AutocronJobView[]
  /** The newest runs of all jobs, newest first. */
  runs: AutocronRun[]
}
