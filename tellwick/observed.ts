/** One state, handed whole to whoever follows it: at once, and after every change. */
export class Observed<State extends object> {
  private readonly listeners = new Set<(state: State) => void>()

  constructor(private current: State) {}

  getState = (): State => this.current

  subscribe = (listener: (state: State) => void): (() => void) => {
    this.listeners.add(listener)
    this.tell(listener)
    return () => void this.listeners.delete(listener)
  }

  protected set(change: Partial<State>): void {
    this.current = { ...this.current, ...change }
    for (const listener of [...this.listeners]) this.tell(listener)
  }

  /** What one of them does wrong is no reason to stop halfway. */
  private tell(listener: (state: State) => void): void {
    try {
      listener(this.current)
    } catch (error) {
      console.error('tellwick: 상태를 듣는 쪽에서 오류가 났다', error)
    }
  }

  protected forgetListeners(): void {
    this.listeners.clear()
  }
}
