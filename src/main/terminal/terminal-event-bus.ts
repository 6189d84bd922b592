import { EventEmitter } from 'node:events'

export type TerminalExit = { by: 'app' } | ProgramExit

export interface ProgramExit {
  by: 'program'
  exitCode: number
  signal?: number
  /** Where a shell started. */
  folder?: string
  /** The machine that the session ran on. */
  host?: string
}

interface TerminalEvents {
  /** A shell was started. */
  created: [id: string, cols: number, rows: number]
  resized: [id: string, cols: number, rows: number]
  /** Every chunk as it came, after it was queued for the views. */
  output: [id: string, data: string]
  /** Keys or text of whomever, before the program gets them. A resume is what a restored session goes on with by itself. */
  typed: [id: string, data: string, isResume: boolean]
  exited: [id: string, exit: TerminalExit]
  /** Another shell was started below what an ended one had left. */
  restarted: [id: string]
  /** A window view has its snapshot; `existed` is false when it started the shell. */
  attached: [id: string, existed: boolean]
  /** A view didn't confirm its snapshot in time. */
  attachTimedOut: [id: string]
  cleared: [id: string]
  /** Restored input was written or refused. */
  restoreInputFinished: [id: string]
}

/** The life of every terminal. Listeners are called at once, in the order in which they subscribed. */
export class TerminalEventBus extends EventEmitter<TerminalEvents> {
  constructor() {
    super()
    // Every attached phone listens too.
    this.setMaxListeners(0)
  }
}
