import type { Database } from 'better-sqlite3'
import { groupBy } from '../../../shared/group-by'
import { finish, type Steps } from '../../disk/steps'
import { columnRecord, rowsInSteps, valueIn, type WithData } from './database'
import type { OpencodeMessage } from './message'
import {
  type KnownMessages,
  LATEST_PROMPTS,
  MAX_SESSION_BYTES,
  MAX_SESSION_ROWS,
  type OpencodePrompt,
  type RowState,
  type SessionRead,
  signatureOf,
} from './session-read'
import type { ShownMessage } from './shown-message'

interface Counts {
  count: number
  updated: number | null
}
type MessageTime = Pick<OpencodePrompt, 'sentAt'> & { id: string }
type MessageRow = WithData<{ id: string }>
type PartRow = WithData<{ id: string; message_id: string; time_created: number }>

/** A session of the tables `session`, `message` and `part`. */
export class Layout1Session {
  constructor(
    private readonly db: Database,
    private readonly id: string,
  ) {}

  *read(known: string | undefined, knownMessages: KnownMessages): Steps<SessionRead> {
    const messages = this.countsOf('message')
    const parts = this.countsOf('part')
    const end = this.end(messages.count)
    const signature = signatureOf(1, end, messages.count, messages.updated, parts.count, parts.updated)
    if (signature === known) return { kind: 'unchanged', signature }
    if (messages.count + parts.count > MAX_SESSION_ROWS) return { kind: 'too_large' }
    yield
    if (this.isLarge('octet_length') && this.isLarge('length')) return { kind: 'too_large' }
    yield
    return { kind: 'session', messages: yield* this.messages(knownMessages), end, signature }
  }

  /** One message, as long as it belongs to the conversation. */
  message(messageId: string): OpencodeMessage | null {
    const before = this.messagesBefore(messageId)
    if (before === null || before >= this.end(this.countsOf('message').count)) return null
    return finish(this.load(JSON.stringify([messageId])))[0] ?? null
  }

  latestPrompts(): OpencodePrompt[] {
    const prompts = this.db.prepare(`
      SELECT id, time_created AS sentAt FROM message
      WHERE session_id = @id AND ${valueIn('role')} = 'user' AND NOT coalesce(
        (time_created, id) >= (SELECT time_created, id FROM message WHERE session_id = @id AND id = @end), 0)
      ORDER BY time_created DESC, id DESC LIMIT ${LATEST_PROMPTS}`)
    // Pictures, which can be many megabytes, stay where they are.
    const texts = this.db.prepare(`
      SELECT ${valueIn('text')} FROM part
      WHERE message_id = ? AND ${valueIn('type')} = 'text' AND ${valueIn('synthetic')} IS NOT 1
      ORDER BY time_created, id`)
    return (prompts.all({ id: this.id, end: this.takenBackFrom() }) as MessageTime[])
      .reverse()
      .map(({ id, sentAt }) => ({ sentAt, text: texts.pluck().all(id).join('\n') }))
  }

  private messages(known: KnownMessages): Steps<ShownMessage[]> {
    const messages = this.db.prepare(`
      SELECT id AS message_id, time_updated FROM message WHERE session_id = ? ORDER BY time_created, id`)
    const parts = this.db.prepare('SELECT message_id, time_updated FROM part WHERE session_id = ?')
    return known.update(messages.all(this.id) as RowState[], parts.all(this.id) as RowState[], ids =>
      this.load(ids),
    )
  }

  /** Some of the messages, by a JSON list of their ids. */
  private *load(ids: string): Steps<OpencodeMessage[]> {
    const messages = this.db.prepare(`
      SELECT id, data FROM message WHERE session_id = ? AND id IN (SELECT value FROM json_each(?))`)
    const parts = this.db.prepare(`
      SELECT id, message_id, time_created, data FROM part
      WHERE session_id = ? AND message_id IN (SELECT value FROM json_each(?))`)
    const rows = yield* rowsInSteps<MessageRow>(messages, this.id, ids)
    const groups = groupBy(yield* rowsInSteps<PartRow>(parts, this.id, ids), part => part.message_id)
    return rows.map(row => messageOf(row, groups.get(row.id) ?? []))
  }

  /** How many of the messages belong to the conversation: those before the one to which the person went back. */
  private end(count: number): number {
    const first = this.takenBackFrom()
    return (first === null ? null : this.messagesBefore(first)) ?? count
  }

  private takenBackFrom(): string | null {
    const revert = this.db.prepare('SELECT revert FROM session WHERE id = ?').pluck().get(this.id)
    const first = columnRecord(revert).messageID
    return typeof first === 'string' ? first : null
  }

  /** How many messages of the session stand before one of them, or null when it has no such message. */
  private messagesBefore(messageId: string): number | null {
    const count = this.db
      .prepare(`
        SELECT (SELECT count(*) FROM message earlier WHERE earlier.session_id = message.session_id
                AND (earlier.time_created, earlier.id) < (message.time_created, message.id))
        FROM message WHERE id = ? AND session_id = ?`)
      .pluck()
      .get(messageId, this.id) as number | undefined
    return count ?? null
  }

  private countsOf(table: 'message' | 'part'): Counts {
    return this.db
      .prepare(`SELECT count(*) AS count, max(time_updated) AS updated FROM ${table} WHERE session_id = ?`)
      .get(this.id) as Counts
  }

  /** The limit counts characters, for which all texts must be read. Bytes are known without that, and never fewer. */
  private isLarge(measure: 'octet_length' | 'length'): boolean {
    const size = this.db
      .prepare(`
        SELECT (SELECT total(${measure}(data)) FROM message WHERE session_id = @id)
             + (SELECT total(${measure}(data)) FROM part WHERE session_id = @id)`)
      .pluck()
      .get({ id: this.id }) as number
    return size > MAX_SESSION_BYTES
  }
}

/** Sorts the parts itself: SQLite would carry all of their data through its sorter, which doubles the time. */
function messageOf(row: MessageRow, parts: readonly PartRow[]): OpencodeMessage {
  const ordered = parts.toSorted((a, b) => a.time_created - b.time_created || (a.id < b.id ? -1 : 1))
  return { id: row.id, data: row.data, parts: ordered.map(part => part.data) }
}
