import type { CustomTemplate } from '../../../../shared/records/workspaces'

/** How long a digit may take that picks a template for the new session. */
export const CHORD_TIMEOUT_MS = 500

const MODIFIER_KEYS = ['Meta', 'Control', 'Shift', 'Alt']

/** New Tab, which waits a moment for a digit: 1 is the first saved template, and none or 0 is a plain terminal. */
export class NewTabChord {
  private pending: { workspaceId: string; timer: ReturnType<typeof setTimeout> } | null = null

  constructor(
    private readonly templates: () => Promise<CustomTemplate[]>,
    private readonly open: (workspaceId: string, template: CustomTemplate | undefined) => void,
  ) {}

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
    void this.end(isDigit ? Number(key) : 0)
    return isDigit
  }

  private async end(digit: number): Promise<void> {
    if (!this.pending) return
    const { workspaceId, timer } = this.pending
    clearTimeout(timer)
    this.pending = null
    this.open(workspaceId, digit === 0 ? undefined : (await this.templates())[digit - 1])
  }
}
