import type { AgentKind } from '../../../shared/agents'
import type { UnsentMessage, UnsentReason } from '../../../shared/conversation/chat-result'
import { isWritten } from '../../../shared/conversation/own-words'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import type { InputBoxReading } from '../../agent-programs/screen/input-box'
import { countPlaceholders, headOf, whatShows } from '../../typing/text-in-box'
import type { QueuedMessage } from './queued-message'

export const UNSENT_MESSAGES: Readonly<Record<UnsentReason, string>> = {
  not_submitted:
    'Typed into the terminal but not submitted — it is still in the terminal input line. Press Enter there to send it, or clear it there and use Edit.',
  left_input:
    'It is no longer in the terminal input line — sent from there, or cleared. Check the conversation; Edit brings it back if it was cleared.',
  no_agent: 'Not sent: the agent it was written for is no longer running.',
  conversation_changed: 'Not sent: the agent moved to another conversation (/resume or /clear).',
  exited: 'Not sent: the shell in this session exited.',
  ended: 'Not sent: Orvane ended while it waited.',
  failed: 'Not sent.',
}

const MAX_PER_SESSION = 50
/** A screen may be read while the agent draws it. */
const GONE_READINGS = 2

export interface UnsentRow extends UnsentMessage, Pick<QueuedMessage, 'sender'> {
  /** What the input box showed of the text, when it stayed there. */
  mark?: BoxMark
  /** How many readings in a row found the text gone. */
  goneReadings: number
  /** When it was typed, if nobody knows whether it was sent: the conversation tells. */
  typedAt?: number
}

interface BoxMark {
  head: string
  placeholders: number
}

interface UnsentDependencies {
  /** Whose input box is read, and what it holds. */
  agent(sessionId: string): AgentKind
  readBox(sessionId: string): InputBoxReading | null
  onChanged(sessionId: string): void
}

/** Messages that waited for an agent and could not go. They stay until the person decides. */
export class UnsentMessages {
  private rows = new Map<string, readonly UnsentRow[]>()

  constructor(private readonly deps: UnsentDependencies) {}

  /** To be called before there are others. */
  takeBack(rows: Map<string, readonly UnsentRow[]>): void {
    this.rows = rows
  }

  of(sessionId: string): readonly UnsentRow[] {
    return this.rows.get(sessionId) ?? []
  }

  add(
    sessionId: string,
    { id, text, sender }: Pick<QueuedMessage, 'id' | 'text' | 'sender'>,
    reason: UnsentReason,
    detail?: string,
    /** When it was typed, if the agent may have it all the same. */
    typedAt?: number,
  ): void {
    console.warn(`[conversation] a queued message did not go (${reason}); kept as not sent`, sessionId)
    const isUnknown = typedAt !== undefined
    const message = [!isUnknown && UNSENT_MESSAGES[reason], detail].filter(Boolean).join(' ')
    const row: UnsentRow = {
      id,
      text,
      reason,
      message,
      sender,
      goneReadings: 0,
      ...(isUnknown && { typedAt }),
    }
    if (reason === 'not_submitted') row.mark = this.markBox(sessionId, text)
    this.set(sessionId, [...this.of(sessionId), row])
  }

  /** Puts a row back whose message was refused once more. */
  restore(sessionId: string, row: UnsentRow, reason: string, message: string): void {
    const again: UnsentRow = { ...row, message, goneReadings: 0 }
    if (reason in UNSENT_MESSAGES) again.reason = reason as UnsentReason
    if (reason === 'not_submitted') again.mark = this.markBox(sessionId, row.text)
    const rows = [...this.of(sessionId), again]
    this.set(
      sessionId,
      rows.sort((a, b) => numberOf(a.id) - numberOf(b.id)),
    )
  }

  /** Answers whether the row was there. */
  remove(sessionId: string, id: string): boolean {
    const rows = this.of(sessionId)
    const left = rows.filter(row => row.id !== id)
    if (left.length === rows.length) return false
    this.set(sessionId, left)
    return true
  }

  /** Answers how many rows went. */
  removeWhere(matches: (row: UnsentRow) => boolean): number {
    let removed = 0
    for (const [sessionId, rows] of this.rows) {
      const left = rows.filter(row => !matches(row))
      if (left.length === rows.length) continue
      removed += rows.length - left.length
      this.set(sessionId, left)
    }
    return removed
  }

  forget(sessionId: string): void {
    this.rows.delete(sessionId)
  }

  /** Notices, after a look at the screen, that texts have left the input box: sent again, they would go twice. */
  settle(sessionId: string): void {
    const rows = this.of(sessionId)
    if (!rows.some(({ reason }) => reason === 'not_submitted')) return
    const settled = rows.map(row => {
      if (row.reason !== 'not_submitted') return row
      const goneReadings = this.hasLeftBox(sessionId, row) ? row.goneReadings + 1 : 0
      return goneReadings >= GONE_READINGS ? leftInput(row) : { ...row, goneReadings }
    })
    this.set(sessionId, settled)
  }

  /** Drops those that the conversation has. */
  dropWritten(sessionId: string, turns: readonly ConversationTurn[]): void {
    const rows = this.of(sessionId)
    const left = rows.filter(({ text, typedAt }) => typedAt === undefined || !isWritten(text, typedAt, turns))
    if (left.length < rows.length) this.set(sessionId, left)
  }

  /** The next look decides, whether or not anything is printed until then. */
  isUnsettled(sessionId: string): boolean {
    return this.of(sessionId).some(
      ({ reason, goneReadings }) => reason === 'not_submitted' && goneReadings > 0,
    )
  }

  noteLeftInput(sessionId: string, id: string): void {
    this.set(
      sessionId,
      this.of(sessionId).map(row => (row.id === id ? leftInput(row) : row)),
    )
  }

  hasLeftBox(sessionId: string, { mark }: UnsentRow): boolean {
    const box = this.deps.readBox(sessionId)
    if (!mark || !box || box.clipped || whatShows(box.typed).includes(mark.head)) return false
    return mark.placeholders === 0 || countPlaceholders(box.typed) < mark.placeholders
  }

  private markBox(sessionId: string, text: string): BoxMark {
    return {
      head: headOf(text, this.deps.agent(sessionId)),
      placeholders: countPlaceholders(this.deps.readBox(sessionId)?.typed ?? ''),
    }
  }

  private set(sessionId: string, rows: readonly UnsentRow[]): void {
    if (rows.length === 0) this.rows.delete(sessionId)
    else this.rows.set(sessionId, rows.slice(-MAX_PER_SESSION))
    this.deps.onChanged(sessionId)
  }
}

function leftInput(row: UnsentRow): UnsentRow {
  return { ...row, reason: 'left_input', message: UNSENT_MESSAGES.left_input }
}

/** Messages are numbered in the order in which they were written. */
const numberOf = (id: string) => Number(id.slice(1))
