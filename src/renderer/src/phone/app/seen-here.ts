import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import { readStorage, writeStorage } from '../../ui/local-storage'

const KEY = 'phone-seen-done'

/**
 * Sessions whose end the person has seen on this phone. The Mac calls one done until its own window shows it; who has read
 * the answer here has viewed it.
 */
export class SeenHere {
  private ids: readonly string[] = (readStorage(KEY) ?? '').split(' ')

  /** `inSight` is the session that the page shows. */
  constructor(private readonly inSight: () => string | null) {}

  /** The rows as this person knows them. */
  apply(rows: PhoneSessionRow[]): PhoneSessionRow[] {
    const shown = document.hidden ? null : this.inSight()
    const done = rows.filter(({ state }) => state === 'done').map(({ id }) => id)
    const seen = done.filter(id => id === shown || this.ids.includes(id))
    if (seen.join(' ') !== this.ids.join(' ')) writeStorage(KEY, seen.join(' '))
    this.ids = seen
    return rows.map(row => (seen.includes(row.id) ? { ...row, state: 'idle' } : row))
  }
}
