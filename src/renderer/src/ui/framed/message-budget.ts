const SPAN_MS = 1000
const MOST_MESSAGES = 1000
const MOST_MS = 250
/** The browser's own process copies what is said, and all windows wait for that. */
const MOST_CONTENT = 8 * 1024 * 1024

/** Of a page in a frame: how much it may tell the window around it, which hears it on the thread that draws everything. */
export class MessageBudget {
  private since = Number.NEGATIVE_INFINITY
  private messages = 0
  private spentMs = 0
  private content = 0

  /**
   * Notes a message, how long the window was busy with it, and how much it holds. Answers whether it is more than the
   * window can follow.
   */
  isOverWith(now: number, tookMs: number, content: number): boolean {
    if (now - this.since >= SPAN_MS) {
      this.since = now
      this.messages = 0
      this.spentMs = 0
      this.content = 0
    }
    this.messages++
    this.spentMs += tookMs
    this.content += content
    return this.messages > MOST_MESSAGES || this.spentMs > MOST_MS || this.content > MOST_CONTENT
  }
}
