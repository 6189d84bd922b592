export type ScreenState = 'working' | 'waiting' | 'error' | 'done' | 'idle'

/** The states that are worth a dot, and are counted. */
export type CountedState = Exclude<ScreenState, 'idle'>

/** What a session's screen says about it. */
export interface SessionScreenStatus {
  sessionId: string
  state: ScreenState
  /** What a waiting agent asks. */
  question?: string
  error?: string
  /** When the turn of a session that is done ended unseen. */
  unseenSince?: number
}

/** What a session's dot is drawn from. */
export interface ScreenStatusRow {
  /** The dots are on. */
  enabled: boolean
  /** Null while the session is idle. */
  status: SessionScreenStatus | null
}

export interface SessionScreenStatusMessage {
  /** The sidebar and the tabs draw the dots. */
  enabled: boolean
  /** The screens are being read, perhaps for a page alone. */
  running?: boolean
  /** Nothing from before this message counts any more. */
  reset: boolean
  changes: SessionScreenStatus[]
}
