import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import { isSameQuestion } from '../../chat/reading/as-heard'
import { readStorage, writeStorage } from '../../ui/local-storage'

const KEY = 'phone-seen-done'
/** Codex notes the same words several times, one right behind the other. */
const SAME_WORDS_MS = 200
/** The list says what an agent does a moment after its chat. */
export const LIST_LAG_MS = 500
/** So long an agent may show a question that was answered. */
const ANSWERED_LAG_MS = 1500
const AT_REST: readonly PhoneSessionState[] = ['idle', 'done', 'error']

/** What a chat shows of its agent. All times are by the Mac's clock. */
export interface ChatReading {
  /** Null between two steps, where it may rest. */
  state: 'working' | 'waiting' | 'idle' | null
  question?: string
  /** When its last words were said; null when nobody has noted it. */
  saidAt: number | null
  readAt: number
}

/** What the page shows of a session. */
export interface InSight {
  sessionId: string
  view: 'chat' | 'terminal'
}

/** An end is known by its session and by when it came; 0 where nobody waits to see it. */
const endOf = ({ doneAt = 0 }: PhoneSessionRow) => doneAt

/**
 * What is newest of each session, be it from the list or from a chat that was read here. All that the page says of a session
 * comes from these rows, so no two places can say different things.
 *
 * They also know which ends this person has seen. The Mac calls a session done until its own window shows it; who has read the
 * answer here has viewed it. An agent may be at work for some seconds behind its last words, so what counts is whether these
 * were in sight, not where the person was when it came to rest.
 */
export class KnownSessions {
  rows: PhoneSessionRow[] = []
  /** The session whose chat stands there as it is now, not as it was some time ago. */
  readChat: string | null = null

  private listed: readonly PhoneSessionRow[] = []
  private listedAt = 0
  /** As each was read last. */
  private readonly chats = new Map<string, ChatReading>()
  /** Those of which a newer list said something else, until they say something new. */
  private readonly overruled = new Set<string>()
  private chatAsked: Promise<unknown> | null = null
  /** Sessions whose question the person has answered here. An older list than this calls them waiting still. */
  private readonly answeredAt = new Map<string, number>()
  private seen: ReadonlyMap<string, number> = readSeen()
  /** When the last words were said that were in sight, of sessions that are not any more. */
  private readonly seenUntil = new Map<string, number>()

  constructor(
    private readonly inSight: () => InSight | null,
    /** When a session's last words were said; null when there are none. */
    private readonly lastWordsAt: (sessionId: string) => Promise<number | null>,
    private readonly onChange: () => void,
  ) {}

  noteList(rows: readonly PhoneSessionRow[], listedAt: number): void {
    this.listed = rows
    this.listedAt = listedAt
    this.draw()
    for (const row of rows) if (this.isUnclear(row)) void this.learn(row)
  }

  /** The Mac has it so by now. */
  change(change: (rows: readonly PhoneSessionRow[]) => PhoneSessionRow[]): void {
    this.listed = change(this.listed)
    this.draw()
  }

  /** The open chat is being read. What the list says of its agent meanwhile comes on screen together with that. */
  noteChatAsked(reading: Promise<unknown>): void {
    this.chatAsked = reading
    const end = () => {
      if (this.chatAsked !== reading) return
      this.chatAsked = null
      this.draw()
    }
    // More may have changed meanwhile: then it is read again at once.
    const endSoon = () => void setTimeout(end)
    reading.then(endSoon, endSoon)
  }

  /** Answers whether the chat says something else than before. */
  noteChat(sessionId: string, reading: ChatReading): boolean {
    const before = this.chats.get(sessionId)
    // Once its question is answered, it goes on.
    const state = reading.state ?? (before?.state === 'waiting' ? 'working' : null)
    const isNews = before?.state !== state || before.question !== reading.question
    this.chats.set(sessionId, { ...reading, state })
    if (isNews) this.overruled.delete(sessionId)
    if (reading.readAt > (this.answeredAt.get(sessionId) ?? 0)) this.answeredAt.delete(sessionId)
    this.readChat = sessionId
    this.draw()
    return isNews
  }

  noteChatClosed(): void {
    this.readChat = null
    this.draw()
  }

  /** `at` is when the Mac had the answer; Infinity while that is on its way, and 0 when it wasn't taken. */
  noteAnswer(sessionId: string, at: number): void {
    this.answeredAt.set(sessionId, at)
    this.draw()
  }

  /** Something else is in sight than before, or nothing. A terminal has shown everything until `now`. */
  noteSight(left: InSight | null, now: number | undefined): void {
    const until = left?.view === 'terminal' ? now : left && this.chats.get(left.sessionId)?.saidAt
    if (left && until != null) this.seenUntil.set(left.sessionId, until)
    this.draw()
  }

  /** Nobody needs to be told that it has ended. */
  readonly isSeen = (row: PhoneSessionRow): boolean => this.seen.get(row.id) === endOf(row)

  private draw(): void {
    const shown = this.shown()
    const rows = this.listed.map(row => (this.isUnclear(row) ? this.asBefore(row) : this.newest(row)))
    const seen = rows.filter(row => AT_REST.includes(row.state) && (row.id === shown || this.isSeen(row)))
    this.seen = new Map(seen.map(row => [row.id, endOf(row)]))
    keepSeen(this.seen)
    this.rows = rows.map(row => (row.state === 'done' && this.isSeen(row) ? { ...row, state: 'idle' } : row))
    this.onChange()
  }

  private newest(row: PhoneSessionRow): PhoneSessionRow {
    const answeredAt = this.answeredAt.get(row.id)
    if (row.state === 'waiting' && answeredAt !== undefined && this.listedAt < answeredAt + ANSWERED_LAG_MS) {
      const { question: _, ...rest } = row
      return { ...rest, state: 'working' }
    }
    const chat = this.chats.get(row.id)
    // It was read before the answer, else nothing would be left of that.
    if (chat?.state === 'waiting' && answeredAt) return row
    if (!chat?.state || row.state === 'stopped' || row.state === 'exited') return row
    const isSame =
      chat.state === 'idle'
        ? AT_REST.includes(row.state)
        : chat.state === row.state && isSameQuestion(chat.question, row.question)
    const isAwaited = this.chatAsked !== null && row.id === this.readChat
    if (isSame) this.overruled.delete(row.id)
    else if (!isAwaited && this.listedAt >= chat.readAt + LIST_LAG_MS) this.overruled.add(row.id)
    if (isSame || this.overruled.has(row.id)) return row
    const { question: _, ...rest } = row
    return { ...rest, state: chat.state }
  }

  private asBefore(row: PhoneSessionRow): PhoneSessionRow {
    const { state = row.state, question = row.question } = this.before(row) ?? {}
    return { ...row, state, ...(question !== undefined && { question }) }
  }

  private before({ id }: PhoneSessionRow): PhoneSessionRow | undefined {
    return this.rows.find(row => row.id === id)
  }

  /** It has ended since it was left, and its last words may have been in sight. It stays as it was until that is known. */
  private isUnclear(row: PhoneSessionRow): boolean {
    if (!this.seenUntil.has(row.id) || row.id === this.shown() || this.isSeen(row)) return false
    const before = this.before(row)?.state
    return row.state === 'done' ? before !== undefined : AT_REST.includes(row.state) && before === 'working'
  }

  private async learn(row: PhoneSessionRow): Promise<void> {
    // The next list asks again.
    const saidAt = await this.lastWordsAt(row.id).catch(() => undefined)
    if (saidAt === undefined) return
    const seenUntil = this.seenUntil.get(row.id) ?? 0
    const isSeen = saidAt !== null && saidAt <= seenUntil + SAME_WORDS_MS
    if (isSeen) this.seen = new Map(this.seen).set(row.id, endOf(row))
    else this.seenUntil.delete(row.id)
    this.draw()
  }

  /** The session that somebody sees as it is now. */
  private shown(): string | null {
    const { sessionId = null, view } = this.inSight() ?? {}
    const hasChat = view === 'chat' && this.listed.some(({ id, agent }) => id === sessionId && agent)
    return document.hidden || (hasChat && sessionId !== this.readChat) ? null : sessionId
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
