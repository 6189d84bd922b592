/**
 * One model for every agent's conversation. Each agent keeps its own kind of record; the readers of the main
 * process turn them into these turns, and the chat, the phone and the control API read nothing else.
 *
 * Turns that a reader hands out are shared between its callers: whoever marks one copies it first.
 */
export interface ConversationTurn {
  /** "user" is everything that reached the agent from outside, notices and task reports included. */
  role: 'user' | 'assistant'
  /** ISO 8601 time of the turn's first record; null when that record had none. */
  ts: string | null
  /** Assistant turns: time of the latest record that added to the turn or finished one of its calls. */
  end_ts?: string
  /** Assistant turns that the agent marked as finished. */
  done?: TurnDone
  /** What the agent wrote about the turn for a person who was away. */
  recap?: string
  parts: TurnPart[]
  /** A prompt that was typed through the control API. Readers never set it. */
  via?: TurnVia
  /** The fixed opening that was taken off a reply thread's first message. Readers never set it. */
  threadBrief?: string
}

export interface TurnDone {
  at: string
  /** How long the turn took. */
  ms?: number
  /** `at` is when the last answer began: this agent records no end time. */
  started?: true
}

export interface TurnVia {
  kind: 'api'
  /** The calling session's name. */
  from?: string
  client?: string
}

export type TurnPart =
  | TextPart
  | ThinkingPart
  | ToolPart
  | ImagePart
  | ShellPart
  | NoticePart
  | CompactPart
  | TaskResultPart
  | SkillPart

export interface TextPart {
  kind: 'text'
  text: string
  /** "commentary" is said while working; without a phase the agent's records don't tell. */
  phase?: TextPhase
}

export type TextPhase = 'commentary' | 'final_answer'

interface ThinkingPart {
  kind: 'thinking'
  text: string
}

/** One tool call with its result. */
export interface ToolPart {
  kind: 'tool'
  name: string
  /** One line that says what the call does. */
  summary: string
  /** The arguments as indented JSON; empty when the agent gives none. */
  input: string
  /** The result's text, possibly cut; empty until it arrives. */
  output: string
  /** Only when the output was cut: fetches the whole of it. */
  output_ref?: string
  /** Only when the output was cut: its whole length in UTF-16 code units. */
  output_size?: number
  call_id?: string
  state?: 'pending' | 'ok' | 'error'
  error?: true
  /** The person didn't allow it. It has `error`, too, as agents see it. */
  refused?: true
  /** The person stopped it while it ran. It has `error`, too. */
  stopped?: true
  /** What the person said to it: their answers to its questions, or their words in place of allowing it. */
  told?: string
  skill?: SkillRecord
  images?: PictureRef[]
}

/** A picture in a person's prompt. */
interface ImagePart extends PictureRef {
  kind: 'image'
}

/** A shell command that the person ran through the agent's shell escape. */
export interface ShellPart {
  kind: 'shell'
  command: string
  stdout?: string
  stderr?: string
}

/** Words that the agent program or another session put into the conversation. */
export interface NoticePart {
  kind: 'notice'
  text: string
  source: NoticeSource
}

/**
 * "local-command": output of a command that the agent program ran itself. "informational": a line that it
 * printed. "error": the turn failed. "peer:" and a name, possibly empty: a message from another session.
 */
type NoticeSource = 'local-command' | 'informational' | 'error' | `peer:${string}`

/** The summary with which the agent replaced the conversation. */
interface CompactPart {
  kind: 'compact'
  text: string
}

export interface TaskResultPart {
  kind: 'task_result'
  tasks: TaskReport[]
}

interface SkillPart {
  kind: 'skill'
  skill: SkillRecord
}

/** A finished subagent or background task. */
export interface TaskReport {
  id: string
  title: string
  /** The kind of agent that ran it. */
  agent: string | null
  model: string | null
  status: 'completed' | 'failed' | 'cancelled'
  duration_ms: number | null
  turns: number | null
  tool_calls: number | null
  tokens: number | null
  result: string
  result_cut?: true
}

export interface SkillRecord {
  name: string
  /** The skill's instruction file, when known. */
  path?: string
  /** Whether the skill was called by name or its instruction file was read. */
  evidence: 'invocation' | 'instructions'
  status: 'requested' | 'loaded' | 'failed'
}

export interface PictureRef {
  media_type: RasterType
  /** Fetches the picture as a data URL. */
  ref: string
}

export type RasterType = 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp'

export const RASTER_TYPES: readonly RasterType[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** What the agent leaves as the person's words when its turn was stopped. */
export const STOPPED_MARKER = '[Request interrupted by user]'

/** The text of a part that marks a stop and holds none of the person's own words. */
export const INTERRUPTED_TEXT = /^\s*\[Request interrupted by user(?: for tool use)?\]\s*$/
