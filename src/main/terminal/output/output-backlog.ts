import { isAlive } from '../../agent-programs/processes/process-table'

/**
 * A program waits while more than this, in characters, is on its way to the windows and to the mirror, and goes on
 * when most of it has arrived. Enough to keep both busy; little enough that an answer to Ctrl+C, which comes after
 * all that, is there at once.
 */
const PAUSE_ABOVE = 4 * 1024 * 1024
const RESUME_BELOW = 2 * 1024 * 1024

const LOOK_FOR_END_MS = 50

interface PausablePty {
  readonly pid: number
  pause(): void
  resume(): void
}

/** Holds a program back while its readers are behind. */
export class OutputBacklog {
  private length = 0
  /** Runs while the program is held back. */
  private paused: NodeJS.Timeout | null = null
  private ended = false

  constructor(private readonly pty: PausablePty) {}

  add(length: number): void {
    this.length += length
    if (this.length > PAUSE_ABOVE) this.pause()
  }

  remove(length: number): void {
    this.length -= length
    if (this.length < RESUME_BELOW) this.resume()
  }

  /** The program ends: nothing holds the rest of its output back. */
  end(): void {
    this.ended = true
    this.resume()
  }

  private pause(): void {
    if (this.paused || this.ended) return
    this.pty.pause()
    // Soon after its program's end a pty is closed, read or not. What is left by then is little, so read it all.
    this.paused = setInterval(() => {
      if (!isAlive(this.pty.pid)) this.end()
    }, LOOK_FOR_END_MS)
  }

  private resume(): void {
    if (!this.paused) return
    clearInterval(this.paused)
    this.paused = null
    this.pty.resume()
  }
}
