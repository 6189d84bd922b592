import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import { readStorage, writeStorage } from '../../ui/local-storage'

const KEY = 'phone-seen-done'
/** So late at most does the list call a session done whose chat has shown the end. */
const LIST_LATE_MS = 5000

/**
 * Sessions whose end the person has seen on this phone. The Mac calls one done until its own window shows it; who has read
 * the answer here has viewed it.
 */
export class SeenHere {
  private ids: readonly string[] = (readStorage(KEY) ?? '').split(' ')

  /** The end that was on screen last. */
  private end: { sessionId: string; at: number } | null = null

  /** `inSight` is the session that the page shows. */
  constructor(private readonly inSight: () => string | null) {}

  /** The person may leave the chat before the list knows of it. */
  noteEnd(sessionId: string): void {
    if (!document.hidden && this.inSight() === sessionId) this.end = { sessionId, at: Date.now() }
  }

  /** The rows as this person knows them. */
  apply(rows: PhoneSessionRow[]): PhoneSessionRow[] {
    const shown = document.hidden ? null : this.inSight()
    const ended = this.end && Date.now() - this.end.at < LIST_LATE_MS ? this.end.sessionId : null
    const done = rows.filter(({ state }) => state === 'done').map(({ id }) => id)
    const seen = done.filter(id => id === shown || id === ended || this.ids.includes(id))
    if (seen.join(' ') !== this.ids.join(' ')) writeStorage(KEY, seen.join(' '))
    this.ids = seen
    return rows.map(row => (seen.includes(row.id) ? { ...row, state: 'idle' } : row))
  }
}
