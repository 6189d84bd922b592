const MOST = 500
/** Each may go to another one later. */
const MOST_PAGES = 2 * MOST
const SPAN_MS = 60_000

/** Of a page from others: how many frames it may make inside itself. The browser and we have work with each of them. */
export class FrameBudget {
  private readonly there = new Set<string>()
  /** When the last ones were made, and when frames went to a page. */
  private readonly made: number[] = []
  private readonly left: number[] = []

  /** Notes a new frame. Answers whether it is more than what is around the page can follow. */
  isOverWith(frameId: string, now: number): boolean {
    this.there.add(frameId)
    return isTooOften(this.made, now, MOST) || this.there.size > MOST
  }

  /** The same for another page in one of them. */
  isOverWithPage(now: number): boolean {
    return isTooOften(this.left, now, MOST_PAGES)
  }

  gone(frameId: string): void {
    this.there.delete(frameId)
  }

  /** Another page took the place of theirs. */
  allGone(): void {
    this.there.clear()
  }
}

function isTooOften(times: number[], now: number, most: number): boolean {
  times.push(now)
  return times.length > most && now - times.shift()! < SPAN_MS
}
