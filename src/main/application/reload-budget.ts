export const RENDERER_RELOAD_LIMIT = 3
export const RENDERER_RELOAD_WINDOW_MS = 60_000

/** How often a crashed page may be loaded again before it is left alone. */
export class ReloadBudget {
  private reloads: number[] = []

  /** True when one more reload is allowed, which then counts. */
  take(now: number): boolean {
    this.reloads = this.reloads.filter(time => now - time <= RENDERER_RELOAD_WINDOW_MS)
    if (this.reloads.length >= RENDERER_RELOAD_LIMIT) return false
    this.reloads.push(now)
    return true
  }
}
