/**
 * Knows when worktrees are being made or removed. A list of worktrees that git gave meanwhile no longer fits the
 * stored workspaces: syncing by it would drop a new worktree's workspace or bring back a removed one.
 */
export class WorktreeChanges {
  private running = 0
  private ended = 0

  /** Runs one change: all of git's part and the storing of the result. */
  async during<Answer>(change: () => Promise<Answer>): Promise<Answer> {
    this.running++
    try {
      return await change()
    } finally {
      this.running--
      this.ended++
    }
  }

  /** Call before git is asked; the function answers whether no change has touched the time since then. */
  watch(): () => boolean {
    const idle = this.running === 0
    const endedBefore = this.ended
    return () => idle && this.running === 0 && this.ended === endedBefore
  }
}
