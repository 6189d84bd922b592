import { finish, type Steps } from '../steps'
import { columnRecord, type OpencodeStore, rowsInSteps, type WithData } from './database'
import { adaptOpencodeV2Message } from './layout-2-message'
import type { OpencodeMessage } from './message'
import { groupBy, MAX_SESSION_BYTES, MAX_SESSION_ROWS, type SessionRead, signatureOf } from './session-read'

type MessageRow = WithData<{ id: string; type: string; seq: number; time_created: number }>
type PartRow = WithData<{ message_id: string; ordinal: number }>

const MESSAGES = 'SELECT id, type, seq, time_created, data FROM session_message'
const PARTS = 'SELECT message_id, ordinal, data FROM session_part'

/** A session of the tables `session_v2`, `session_message` and, where it exists, `session_part`. */
export class Layout2Session {
  private readonly db: OpencodeStore['db']

  constructor(
    private readonly store: OpencodeStore,
    private readonly id: string,
  ) {
    this.db = store.db
  }

  *read(known: string | undefined): Steps<SessionRead> {
    const boundary = this.boundary()
    const messages = this.db
      .prepare(`
        SELECT count(*) AS count, max(time_updated) AS updated, max(seq) AS seq
        FROM session_message WHERE session_id = ?`)
      .get(this.id) as { count: number; updated: number | null; seq: number | null }
    const parts = this.partCounts()
    const counts = [messages.count, messages.updated, messages.seq, parts.count, parts.updated]
    const signature = signatureOf(2, boundary, ...counts)
    if (signature === known) return { kind: 'unchanged', signature }
    if (messages.count + parts.count > MAX_SESSION_ROWS) return { kind: 'too_large' }
    yield
    const size = this.sizeOf('session_message') + (parts.count > 0 ? this.sizeOf('session_part') : 0)
    if (size > MAX_SESSION_BYTES) return { kind: 'too_large' }
    yield
    const live = yield* this.messages(boundary)
    return { kind: 'session', messages: live, end: live.length, signature }
  }

  /** One message, as long as it belongs to the conversation. */
  message(messageId: string): OpencodeMessage | null {
    const [row] = finish(
      rowsInSteps<MessageRow>(
        this.db.prepare(`${MESSAGES} WHERE session_id = ? AND id = ?`),
        this.id,
        messageId,
      ),
    )
    const boundary = this.boundary()
    if (!row || (boundary !== null && row.seq >= boundary)) return null
    return messageOf(row, finish(this.parts('AND message_id = ?', messageId)))
  }

  private *messages(boundary: number | null): Steps<OpencodeMessage[]> {
    const rows = yield* rowsInSteps<MessageRow>(this.db.prepare(`${MESSAGES} WHERE session_id = ?`), this.id)
    const groups = groupBy(yield* this.parts(), part => part.message_id)
    return rows
      .filter(row => boundary === null || row.seq < boundary)
      .sort((a, b) => a.seq - b.seq)
      .map(row => messageOf(row, groups.get(row.id) ?? []))
  }

  private *parts(condition = '', ...parameters: string[]): Steps<PartRow[]> {
    if (!this.store.splitParts) return []
    const query = this.db.prepare(`${PARTS} WHERE session_id = ? ${condition}`)
    return yield* rowsInSteps<PartRow>(query, this.id, ...parameters)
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

  private sizeOf(table: 'session_message' | 'session_part'): number {
    return this.db
      .prepare(`SELECT total(octet_length(data)) FROM ${table} WHERE session_id = ?`)
      .pluck()
      .get(this.id) as number
  }
}

/** A message without parts of its own in `session_part` holds them itself. */
function messageOf(row: MessageRow, parts: readonly PartRow[]): OpencodeMessage {
  const split = parts.toSorted((a, b) => a.ordinal - b.ordinal).map(part => part.data)
  return adaptOpencodeV2Message(
    row.id,
    row.type,
    row.data,
    row.time_created,
    split.length > 0 ? split : undefined,
  )
}
