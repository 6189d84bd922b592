/*
 * Reads one session of the newer tables, going from cheap queries to costly ones. `read` compares
 * a signature made of counts, then checks the number of rows and the bytes, and only then loads
 * messages, yielding in between so that the caller can do other work. The place of a revert is
 * looked up afresh by each public method and cuts off the messages from there on. Loading goes
 * through `KnownMessages`, which asks `load` for just the ids whose rows changed.
 */
import { groupBy } from '../../../shared/group-by'
import { finish, type Steps } from '../../disk/steps'
import { columnRecord, type OpencodeStore, rowsInSteps, valueIn, type WithData } from './database'
import { adaptOpencodeV2Message } from './layout-2-message'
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

type MessageRow = WithData<{ id: string; type: string; time_created: number }>
type PartRow = WithData<{ message_id: string; ordinal: number }>

/** A session of the tables `session_v2`, `session_message` and, where it exists, `session_part`. */
export class Layout2Session {
  private readonly db: OpencodeStore['db']

  constructor(
    private readonly store: OpencodeStore,
    private readonly id: string,
  ) {
    this.db = store.db
  }

  *read(known: string | undefined, knownMessages: KnownMessages): Steps<SessionRead> {
    const boundary = this.boundary()
    // An aggregate without GROUP BY gives one row even for an empty session: count 0 and null for
    // the other two.
    const messages = this.db
      .prepare(`
        SELECT count(*) AS count, max(time_updated) AS updated, max(seq) AS seq
        FROM session_message WHERE session_id = ?`)
      .get(this.id) as { count: number; updated: number | null; seq: number | null }
    const parts = this.partCounts()
    // A revert writes to `session_v2` and may leave the message rows as they are, so the signature
    // needs the boundary besides these counts.
    const counts = [messages.count, messages.updated, messages.seq, parts.count, parts.updated]
    const signature = signatureOf(2, boundary, ...counts)
    if (signature === known) return { kind: 'unchanged', signature }
    if (messages.count + parts.count > MAX_SESSION_ROWS) return { kind: 'too_large' }
    yield
    // `partCounts` answers 0 for a store without `session_part`, so this never names a table that
    // isn't there.
    const size = this.sizeOf('session_message') + (parts.count > 0 ? this.sizeOf('session_part') : 0)
    if (size > MAX_SESSION_BYTES) return { kind: 'too_large' }
    yield
    // The rows are already cut at the boundary, so `end` is simply their number.
    const live = yield* this.messages(boundary, knownMessages)
    return { kind: 'session', messages: live, end: live.length, signature }
  }

  /** One message, as long as it belongs to the conversation. */
  message(messageId: string): OpencodeMessage | null {
    // Going through `messageRows` makes a message that was taken back, or one of another session,
    // answer null.
    const [message] = this.messageRows(this.boundary()).filter(row => row.message_id === messageId)
    return message ? finish(this.load(JSON.stringify([messageId])))[0]! : null
  }

  latestPrompts(): OpencodePrompt[] {
    // Descending order with the limit picks the newest prompts; the `reverse` below then puts the
    // oldest of them first.
    const latest = this.db.prepare(`
      SELECT time_created AS sentAt, coalesce(${valueIn('text')}, '') AS text FROM session_message
      WHERE session_id = @id AND type = 'user' AND (@boundary IS NULL OR seq < @boundary)
      ORDER BY seq DESC LIMIT ${LATEST_PROMPTS}`)
    return (latest.all({ id: this.id, boundary: this.boundary() }) as OpencodePrompt[]).reverse()
  }

  private messages(boundary: number | null, known: KnownMessages): Steps<ShownMessage[]> {
    const parts = this.store.splitParts
      ? this.db.prepare('SELECT message_id, time_updated FROM session_part WHERE session_id = ?').all(this.id)
      : []
    // Passes on ids and times alone; `update` compares them and calls `load` with the ids it
    // doesn't know in that state.
    return known.update(this.messageRows(boundary), parts as RowState[], ids => this.load(ids))
  }

  /** The messages that belong to the conversation, in their order. */
  private messageRows(boundary: number | null): RowState[] {
    // The comparison is strict: with a boundary at seq 2, the message with seq 1 stays and the one
    // with seq 2 goes. A null boundary lets all pass.
    return this.db
      .prepare(`
        SELECT id AS message_id, time_updated FROM session_message
        WHERE session_id = @id AND (@boundary IS NULL OR seq < @boundary) ORDER BY seq`)
      .all({ id: this.id, boundary }) as RowState[]
  }

  /** Some of the messages, by a JSON list of their ids. */
  private *load(ids: string): Steps<OpencodeMessage[]> {
    // `json_each` unpacks one bound JSON list, so the SQL stays the same for any number of ids.
    const wanted = 'IN (SELECT value FROM json_each(?))'
    const messages = this.db.prepare(`
      SELECT id, type, time_created, data FROM session_message WHERE session_id = ? AND id ${wanted}`)
    // These rows come in no set order. That does no harm, as `update` finds them by id and keeps
    // the order of `messageRows`.
    const rows = yield* rowsInSteps<MessageRow>(messages, this.id, ids)
    if (!this.store.splitParts) return rows.map(row => messageOf(row, []))
    const parts = this.db.prepare(`
      SELECT message_id, ordinal, data FROM session_part WHERE session_id = ? AND message_id ${wanted}`)
    const groups = groupBy(yield* rowsInSteps<PartRow>(parts, this.id, ids), part => part.message_id)
    return rows.map(row => messageOf(row, groups.get(row.id) ?? []))
  }

  /** The place of the message to which the person went back: it and all later ones are out of the conversation. */
  private boundary(): number | null {
    const revert = this.db.prepare('SELECT revert FROM session_v2 WHERE id = ?').pluck().get(this.id)
    const first = columnRecord(revert).messageID
    if (typeof first !== 'string') return null
    const seq = this.db
      .prepare('SELECT seq FROM session_message WHERE session_id = ? AND id = ?')
      .pluck()
      .get(this.id, first) as number | undefined
    // A revert to a message that has no row hides nothing.
    return seq ?? null
  }

  private partCounts(): { count: number; updated: number | null } {
    if (!this.store.splitParts) return { count: 0, updated: null }
    return this.db
      .prepare(
        'SELECT count(*) AS count, max(time_updated) AS updated FROM session_part WHERE session_id = ?',
      )
      .get(this.id) as { count: number; updated: number | null }
  }

  /**
   * `total` gives 0 for no rows, where `sum` would give null. A table name can't be a bound
   * parameter, hence the closed type.
   */
  private sizeOf(table: 'session_message' | 'session_part'): number {
    return this.db
      .prepare(`SELECT total(octet_length(data)) FROM ${table} WHERE session_id = ?`)
      .pluck()
      .get(this.id) as number
  }
}

/** A message without parts of its own in `session_part` holds them itself. */
function messageOf(row: MessageRow, parts: readonly PartRow[]): OpencodeMessage {
  // The query sets no order, so the ordinals do. An empty list is passed on as undefined, because
  // `??` in the adapter would take an empty array for the content.
  const split = parts.toSorted((a, b) => a.ordinal - b.ordinal).map(part => part.data)
  return adaptOpencodeV2Message(
    row.id,
    row.type,
    row.data,
    row.time_created,
    split.length > 0 ? split : undefined,
  )
}
