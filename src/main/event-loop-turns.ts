import { setImmediate as nextTurn } from 'node:timers/promises'

/** However many requests arrive together, everybody else gets their time between any two of them. */
export class EventLoopTurns {
  /** Ends when the last request that has arrived may be answered. */
  private last: Promise<void> = Promise.resolve()

  next(): Promise<void> {
    this.last = this.last.then(() => nextTurn())
    return this.last
  }
}
