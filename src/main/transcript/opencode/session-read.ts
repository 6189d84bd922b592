import { groupBy } from '../../../shared/group-by'
import type { Steps } from '../../disk/steps'
import type { OpencodeMessage } from './message'
import { type ShownMessage, shownMessage } from './shown-message'

/** What a read of a session answers. */
export type SessionRead =
  | { kind: 'missing' }
  /** Nothing changed since the read that gave this signature. */
  | { kind: 'unchanged'; signature: string }
  | { kind: 'too_large' }
  /** `end` messages, from the first, belong to the conversation; the person took back the others. */
  | { kind: 'session'; messages: ShownMessage[]; end: number; signature: string }

/** Message and part rows of one session. */
export const MAX_SESSION_ROWS = 10_000
/** The JSON data of one session. */
export const MAX_SESSION_BYTES = 64 * 1024 * 1024

/** What a person wrote, without what came with it. */
export interface OpencodePrompt {
  text: string
  /** In milliseconds since the epoch. */
  sentAt: number
}

export const LATEST_PROMPTS = 20

/** Names a state of a session: two reads with equal signatures would give the same messages. */
export function signatureOf(layout: 1 | 2, ...counts: readonly (number | null)[]): string {
  return [layout, ...counts].map(String).join(':')
}

/** When a message's own row, or one of its parts', was last written, in milliseconds since the epoch. */
export interface RowState {
  message_id: string
  time_updated: number | null
}

/** A row that was written a moment ago may be written again within the same millisecond. */
const SETTLED_MS = 1_000

/** The messages of earlier reads: a long session grows a little at a time, and only what changed is read again. */
export class KnownMessages {
  private messages = new Map<string, { state: string; shown: ShownMessage }>();

  /** The messages in the order of their rows. `load` reads those whose ids stand in a JSON list. */
  *update(
    messages: readonly RowState[],
    parts: readonly RowState[],
    load: (ids: string) => Steps<OpencodeMessage[]>,
  ): Steps<ShownMessage[]> {
    const groups = groupBy(parts, part => part.message_id)
    const rows = messages.map(row => ({
      id: row.message_id,
      state: stateOf([row, ...(groups.get(row.message_id) ?? [])]),
    }))
    const changed = rows.filter(({ id, state }) => this.messages.get(id)?.state !== state)
    const loaded = yield* load(JSON.stringify(changed.map(({ id }) => id)))
    const fresh = new Map(loaded.map(message => [message.id, shownMessage(message)]))
    this.messages = new Map(
      rows.map(({ id, state }) => [id, { state, shown: fresh.get(id) ?? this.messages.get(id)!.shown }]),
    )
    return [...this.messages.values()].map(({ shown }) => shown)
  }
}

let unsettled = 0

/** Equal only for rows that nobody wrote to in between. */
function stateOf(rows: readonly RowState[]): string {
  const now = Date.now()
  const times = rows.map(row => row.time_updated ?? 0)
  const isSettled = times.every(time => now - time > SETTLED_MS)
  return isSettled ? times.join() : `unsettled ${++unsettled}`
}
