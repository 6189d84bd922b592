/** One state, handed whole to whoever draws it. */
export class Observed<State extends object> {
  private readonly listeners = new Set<() => void>()

  constructor(private current: State) {}

  get = (): State => this.current

  protected set(change: Partial<State>): void {
    this.current = { ...this.current, ...change }
    for (const listener of [...this.listeners]) listener()
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }
}
