/** How long a digit may take that picks a template for the new session. */
export const CHORD_TIMEOUT_MS = 500

const MODIFIER_KEYS = ['Meta', 'Control', 'Shift', 'Alt']

/** New Tab, which waits a moment for a digit that says what the tab is for; 0 when there is none. */
export class NewTabChord {
  private pending: { workspaceId: string; timer: ReturnType<typeof setTimeout> } | null = null

  constructor(private readonly open: (workspaceId: string, digit: number) => void) {}

  get isWaiting(): boolean {
    return this.pending !== null
  }

  start(workspaceId: string): void {
    this.pending = { workspaceId, timer: setTimeout(() => this.end(0), CHORD_TIMEOUT_MS) }
  }

  /** Answers whether the key was meant for the chord. Any other key ends it and goes on as usual. */
  press(key: string): boolean {
    if (!this.pending || MODIFIER_KEYS.includes(key)) return false
    const isDigit = /^\d$/.test(key)
    this.end(isDigit ? Number(key) : 0)
    return isDigit
  }

  private end(digit: number): void {
    if (!this.pending) return
    const { workspaceId, timer } = this.pending
    clearTimeout(timer)
    this.pending = null
    this.open(workspaceId, digit)
  }
}
