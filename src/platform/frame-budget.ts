const MOST = 500
const SPAN_MS = 60_000

/** Of a page from others: how many frames it may make inside itself. The browser and we have work with each of them. */
export class FrameBudget {
  private readonly there = new Set<string>()
  /** When the last ones were made. */
  private readonly made: number[] = []

  /** Notes a new frame. Answers whether it is more than what is around the page can follow. */
  isOverWith(frameId: string, now: number): boolean {
    this.there.add(frameId)
    this.made.push(now)
    return this.there.size > MOST || (this.made.length > MOST && now - this.made.shift()! < SPAN_MS)
  }

  gone(frameId: string): void {
    this.there.delete(frameId)
  }

  /** Another page took the place of theirs. */
  allGone(): void {
    this.there.clear()
  }
}
