import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import { readStorage, writeStorage } from '../../ui/local-storage'

const KEY = 'phone-seen-done'
/** Codex notes the same words several times, one right behind the other. */
const SAME_WORDS_MS = 200
const AT_REST: readonly PhoneSessionState[] = ['idle', 'done', 'error']

/** An end is known by its session and by when it came; 0 where nobody waits to see it. */
const endOf = ({ doneAt = 0 }: PhoneSessionRow) => doneAt

/**
 * Turns whose end the person has seen on this phone. The Mac calls a session done until its own window shows it; who has read
 * the answer here has viewed it. An agent may be at work for some seconds behind its last words, so what counts is whether
 * these were in sight, not where the person was when it came to rest.
 */
export class SeenHere {
  private seen: ReadonlyMap<string, number> = readSeen()
  private working: ReadonlySet<string> = new Set()
  /** When the last words were said that each chat has shown, by the Mac's clock. */
  private readonly said = new Map<string, number>()
  /** The same for sessions that went out of sight, as it was then. */
  private readonly seenUntil = new Map<string, number>()

  constructor(
    /** The session that the page shows. */
    private readonly inSight: () => string | null,
    /** When a session's last words were said; null when there are none. */
    private readonly lastWordsAt: (sessionId: string) => Promise<number | null>,
  ) {}

  noteWords(sessionId: string, saidAt: number): void {
    this.said.set(sessionId, saidAt)
  }

  /** `now` is the Mac's time for a terminal, which shows everything as it comes. */
  noteLeft(sessionId: string, now?: number): void {
    const until = now ?? this.said.get(sessionId)
    if (until !== undefined) this.seenUntil.set(sessionId, until)
  }

  /** Finds out whether the last words of sessions that have ended since they were left had been in sight. */
  async learn(rows: readonly PhoneSessionRow[]): Promise<void> {
    const isOpen = (row: PhoneSessionRow) =>
      row.id !== this.shown() &&
      this.seenUntil.has(row.id) &&
      (row.state === 'done' ? !this.isSeen(row) : AT_REST.includes(row.state) && this.working.has(row.id))
    await Promise.all(
      rows.filter(isOpen).map(async row => {
        const saidAt = await this.lastWordsAt(row.id)
        const seenUntil = this.seenUntil.get(row.id) ?? 0
        const isSeen = saidAt !== null && saidAt <= seenUntil + SAME_WORDS_MS
        if (isSeen) this.seen = new Map(this.seen).set(row.id, endOf(row))
        else this.seenUntil.delete(row.id)
      }),
    )
  }

  /** The rows as this person knows them. */
  apply(rows: PhoneSessionRow[]): PhoneSessionRow[] {
    const shown = this.shown()
    const seen = rows.filter(row => AT_REST.includes(row.state) && (row.id === shown || this.isSeen(row)))
    this.seen = new Map(seen.map(row => [row.id, endOf(row)]))
    this.working = new Set(rows.filter(({ state }) => state === 'working').map(({ id }) => id))
    keepSeen(this.seen)
    return rows.map(row => (row.state === 'done' && this.isSeen(row) ? { ...row, state: 'idle' } : row))
  }

  /** Nobody needs to be told that it has ended. */
  readonly isSeen = (row: PhoneSessionRow): boolean => this.seen.get(row.id) === endOf(row)

  private shown(): string | null {
    return document.hidden ? null : this.inSight()
  }
}

function readSeen(): Map<string, number> {
  const entries = (readStorage(KEY) ?? '').split(' ').map(entry => entry.split('@'))
  return new Map(entries.map(([id = '', doneAt]) => [id, Number(doneAt)]))
}

let kept = ''

function keepSeen(seen: ReadonlyMap<string, number>): void {
  const text = [...seen].flatMap(([id, doneAt]) => (doneAt > 0 ? `${id}@${doneAt}` : [])).join(' ')
  if (text !== kept) writeStorage(KEY, text)
  kept = text
}
