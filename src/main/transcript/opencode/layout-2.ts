import { columnRecord, type OpencodeStore } from './database'
import { adaptOpencodeV2Message } from './layout-2-message'
import type { OpencodeMessage } from './message'
import { groupBy, MAX_SESSION_BYTES, MAX_SESSION_ROWS, type SessionRead, signatureOf } from './session-read'

interface MessageRow {
  id: string
  type: string
  seq: number
  time_created: number
  data: unknown
}
interface PartRow {
  message_id: string
  ordinal: number
  data: unknown
}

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

  read(known: string | undefined): SessionRead {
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
    const size = this.sizeOf('session_message') + (parts.count > 0 ? this.sizeOf('session_part') : 0)
    if (size > MAX_SESSION_BYTES) return { kind: 'too_large' }
    const live = this.messages(boundary)
    return { kind: 'session', messages: live, end: live.length, signature }
  }

  /** One message, as long as it belongs to the conversation. */
  message(messageId: string): OpencodeMessage | null {
    const row = this.db.prepare(`${MESSAGES} WHERE session_id = ? AND id = ?`).get(this.id, messageId) as
      | MessageRow
      | undefined
    const boundary = this.boundary()
    if (!row || (boundary !== null && row.seq >= boundary)) return null
    const parts = this.store.splitParts
      ? this.db.prepare(`${PARTS} WHERE session_id = ? AND message_id = ?`).all(this.id, messageId)
      : []
    return messageOf(row, parts as PartRow[])
  }

  private messages(boundary: number | null): OpencodeMessage[] {
    const rows = this.db.prepare(`${MESSAGES} WHERE session_id = ?`).all(this.id) as MessageRow[]
    const parts = this.store.splitParts
      ? (this.db.prepare(`${PARTS} WHERE session_id = ?`).all(this.id) as PartRow[])
      : []
    const groups = groupBy(parts, part => part.message_id)
    return rows
      .filter(row => boundary === null || row.seq < boundary)
      .sort((a, b) => a.seq - b.seq)
      .map(row => messageOf(row, groups.get(row.id) ?? []))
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
  const split = parts.toSorted((a, b) => a.ordinal - b.ordinal).map(part => columnRecord(part.data))
  const data = columnRecord(row.data)
  return adaptOpencodeV2Message(
    row.id,
    row.type,
    data,
    row.time_created,
    split.length > 0 ? split : undefined,
  )
}
