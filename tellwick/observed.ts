/** One state, handed whole to whoever follows it: at once, and after every change. */
export class Observed<State extends object> {
  private readonly listeners = new Set<(state: State) => void>()

  constructor(private current: State) {}

  getState = (): State => this.current

  subscribe = (listener: (state: State) => void): (() => void) => {
    this.listeners.add(listener)
    listener(this.current)
    return () => void this.listeners.delete(listener)
  }

  protected set(change: Partial<State>): void {
    this.current = { ...this.current, ...change }
    for (const listener of [...this.listeners]) listener(this.current)
  }

  protected forgetListeners(): void {
    this.listeners.clear()
  }
}
