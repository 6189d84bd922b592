/** Which control has the keyboard, for hosts that have no order of their own. After the last comes the first. */
export class FocusRing {
  private items: readonly string[] = []
  private index = -1

  get current(): string | null {
    return this.items[this.index] ?? null
  }

  /** Whoever had the keyboard keeps it, as long as it is still there. */
  setItems(ids: readonly string[]): void {
    const kept = this.current === null ? -1 : ids.indexOf(this.current)
    this.items = ids
    this.index = kept >= 0 ? kept : Math.min(0, ids.length - 1)
  }

  contains(id: string): boolean {
    return this.items.includes(id)
  }

  focus(id: string): boolean {
    if (!this.contains(id)) return false
    this.index = this.items.indexOf(id)
    return true
  }

  next = () => this.move(1)
  prev = () => this.move(-1)

  private move(step: number): string | null {
    const { length } = this.items
    if (length > 0) this.index = (this.index + step + length) % length
    return this.current
  }
}
