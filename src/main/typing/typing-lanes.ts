/** Lets whoever types into a terminal finish before the next one begins. */
export class TypingLanes {
  /** By terminal, when the last of those who wait there has ended. */
  private readonly tails = new Map<string, Promise<void>>()

  /** Does the work after all earlier work on that terminal, however that ended. */
  run<Result>(terminalId: string, work: () => Promise<Result>): Promise<Result> {
    const result = (this.tails.get(terminalId) ?? Promise.resolve()).then(work)
    const ended = () => {
      if (this.tails.get(terminalId) === tail) this.tails.delete(terminalId)
    }
    const tail = result.then(ended, ended)
    this.tails.set(terminalId, tail)
    return result
  }

  isBusy(terminalId: string): boolean {
    return this.tails.has(terminalId)
  }
}
