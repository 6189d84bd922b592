import type { AgentActivity } from './judge-agent'

/** The person is at the desk while keyboard or mouse were used within this time. */
const AT_DESK_IDLE_SECONDS = 120

export function personAtDesk(idleSeconds: number): boolean {
  return idleSeconds < AT_DESK_IDLE_SECONDS
}

/** Which sessions finished a turn while nobody looked, and when. */
export class UnseenDone {
  private readonly marks = new Map<string, number>()
  /** Agents that go on since their question was answered, however short. */
  private readonly answered = new Set<string>()
  /** The sessions that each window's page shows. */
  private readonly onScreen = new Map<number, readonly string[]>()

  /** Answers the page of the window in front, while the person is before it. */
  constructor(private readonly pageInFront: () => number | null) {}

  setOnScreen(pageId: number, ids: readonly string[]): void {
    this.onScreen.set(pageId, ids)
  }

  isLookedAt(id: string): boolean {
    const page = this.pageInFront()
    return page !== null && this.onScreen.get(page)?.includes(id) === true
  }

  noteAnswered(id: string): void {
    this.answered.add(id)
  }

  /** When the session's turn ended unseen; null when there is nothing to see. */
  observe(
    id: string,
    previous: AgentActivity['state'] | undefined,
    next: AgentActivity['state'],
    now: number,
  ): number | null {
    const hasWorked = previous === 'working' || (previous === 'waiting' && this.answered.has(id))
    if (next !== 'waiting') this.answered.delete(id)
    if (next !== 'idle' || this.isLookedAt(id)) this.marks.delete(id)
    else if (hasWorked && !this.marks.has(id)) this.marks.set(id, now)
    return this.marks.get(id) ?? null
  }

  forget(id: string): void {
    this.marks.delete(id)
    this.answered.delete(id)
  }

  clear(): void {
    this.marks.clear()
  }
}
