/** A terminal's history and screen as escape sequences that redraw them. */
export interface TerminalSnapshot {
  data: string
  cols: number
  rows: number
}

export interface TerminalSize {
  cols: number
  rows: number
}

/** Shift+Enter, by the code that programs know it by. Who reads it decides what they get. */
export const SHIFT_ENTER = '\x1b[13;2u'

/** What a window view gets when it attaches to a terminal. */
export interface TerminalAttachResult {
  /** False only for the attach that started the shell. */
  existed: boolean
  snapshot: string | null
  snapshotSize: TerminalSize | null
  /** Confirms the snapshot; later output waits for it. */
  attachToken: number
}
