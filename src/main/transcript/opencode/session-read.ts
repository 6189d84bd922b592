import type { OpencodeMessage } from './message'

/** What a read of a session answers. */
export type SessionRead =
  | { kind: 'missing' }
  /** Nothing changed since the read that gave this signature. */
  | { kind: 'unchanged'; signature: string }
  | { kind: 'too_large' }
  /** `end` messages, from the first, belong to the conversation; the person took back the others. */
  | { kind: 'session'; messages: OpencodeMessage[]; end: number; signature: string }

/** Message and part rows of one session. */
export const MAX_SESSION_ROWS = 10_000
/** The JSON data of one session. */
export const MAX_SESSION_BYTES = 64 * 1024 * 1024

/** Names a state of a session: two reads with equal signatures would give the same messages. */
export function signatureOf(layout: 1 | 2, ...counts: readonly (number | null)[]): string {
  return [layout, ...counts].map(String).join(':')
}

export function groupBy<Row>(rows: readonly Row[], keyOf: (row: Row) => string): Map<string, Row[]> {
  const groups = new Map<string, Row[]>()
  for (const row of rows) {
    const group = groups.get(keyOf(row))
    if (group) group.push(row)
    else groups.set(keyOf(row), [row])
  }
  return groups
}
