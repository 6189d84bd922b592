export const RESTARTS_PER_WINDOW = 3
const WINDOW_MS = 60_000

/** Says whether a server that ended may be started again, or ends too often. */
export class RestartBudget {
  private exits: number[] = []

  allowRestart(now = Date.now()): boolean {
    this.exits = [...this.exits.filter(at => now - at < WINDOW_MS), now]
    return this.exits.length <= RESTARTS_PER_WINDOW
  }
}
