/** The longest that a view may hold a terminal's output back. */
const ATTACH_HOLD_TIMEOUT_MS = 3_000

/**
 * Holds a terminal's output back while a view draws its snapshot. Each hold has a token and ends when the view
 * confirms, or by itself.
 */
export class OutputHolds {
  private nextToken = 1
  /** Terminal to its open holds, a time-out for each token. A terminal without holds has no entry. */
  private readonly open = new Map<string, Map<number, NodeJS.Timeout>>()
  /** What was printed meanwhile. */
  private readonly output = new Map<string, string[]>()
  private readonly waiting = new Map<string, (() => void)[]>()

  constructor(
    private readonly onTimeout: (id: string) => void,
    private readonly deliver: (id: string, texts: string[]) => void,
  ) {}

  /** Delivers output, at once or when the terminal's last hold is released. */
  pass(id: string, texts: string[]): void {
    const held = this.output.get(id)
    if (held) for (const text of texts) held.push(text)
    else if (this.isHeld(id)) this.output.set(id, [...texts])
    else this.deliver(id, texts)
  }

  isHeld(id: string): boolean {
    return this.open.has(id)
  }

  isOpen(id: string, token: number): boolean {
    return this.open.get(id)?.has(token) === true
  }

  hold(id: string, timeout = ATTACH_HOLD_TIMEOUT_MS): number {
    const token = this.nextToken++
    const timer = setTimeout(() => {
      this.onTimeout(id)
      this.release(id, token)
    }, timeout)
    const holds = this.open.get(id) ?? new Map<number, NodeJS.Timeout>()
    this.open.set(id, holds.set(token, timer))
    return token
  }

  release(id: string, token: number): void {
    const holds = this.open.get(id)
    const timer = holds?.get(token)
    if (!holds || !timer) return
    clearTimeout(timer)
    holds.delete(token)
    if (holds.size > 0) return
    this.open.delete(id)
    const texts = this.output.get(id)
    this.output.delete(id)
    if (texts) this.deliver(id, texts)
    this.wake(id)
  }

  /** Ends the terminal's holds without releasing its output. */
  drop(id: string): void {
    this.output.delete(id)
    for (const timer of this.open.get(id)?.values() ?? []) clearTimeout(timer)
    this.open.delete(id)
    this.wake(id)
  }

  dropAll(): void {
    for (const id of [...this.open.keys()]) this.drop(id)
  }

  /**
   * Resolves when the terminal's last hold ends. All who wait are woken together, so look at `isHeld` again in the
   * same step that goes on: whoever came first may hold the output anew.
   */
  nextRelease(id: string): Promise<void> {
    return new Promise(resolve => {
      const waiting = this.waiting.get(id) ?? []
      this.waiting.set(id, waiting)
      waiting.push(resolve)
    })
  }

  private wake(id: string): void {
    const waiting = this.waiting.get(id) ?? []
    this.waiting.delete(id)
    for (const resolve of waiting) resolve()
  }
}
