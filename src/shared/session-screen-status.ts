export type ScreenState = 'working' | 'waiting' | 'error' | 'done' | 'idle'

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

export interface SessionScreenStatusMessage {
  /** The sidebar and the tabs draw the dots. */
  enabled: boolean
  /** The screens are being read, perhaps for a page alone. */
  running?: boolean
  /** Nothing from before this message counts any more. */
  reset: boolean
  changes: SessionScreenStatus[]
}
