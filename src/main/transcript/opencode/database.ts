import Database from 'better-sqlite3'
import { statSync } from '../../disk/answering'
import { type JsonRecord, parseRecord } from '../../disk/json-record'
import type { Steps } from '../../disk/steps'

/** How long a read waits while OpenCode holds the store's lock. */
const BUSY_TIMEOUT_MS = 250

/** An open store with the tables that it has. OpenCode moved from one layout to the other; a file may hold both. */
export interface OpencodeStore {
  db: Database.Database
  /** The tables `session`, `message` and `part`. */
  layout1: boolean
  /** The tables `session_v2` and `session_message`. */
  layout2: boolean
  /** Layout 2 with messages whose parts lie in a table of their own, `session_part`. */
  splitParts: boolean
}

/**
 * Opens the store for one piece of work and closes it again. All of its queries see one state of the store, while
 * OpenCode goes on writing. Without a store that can be understood the answer is `empty`.
 */
export function withStore<Answer>(
  path: string | null,
  empty: Answer,
  work: (store: OpencodeStore) => Answer,
): Answer {
  if (path === null || !isThere(path)) return empty
  const db = open(path)
  try {
    const store = storeOf(db)
    return store ? work(store) : empty
  } finally {
    db.close()
  }
}

/** As `withStore`, for work that others need not wait for: the store stays open until the last step. */
export function* withStoreInSteps<Answer>(
  path: string | null,
  empty: Answer,
  work: (store: OpencodeStore) => Steps<Answer>,
): Steps<Answer> {
  if (path === null || !isThere(path)) return empty
  const db = open(path)
  try {
    const store = storeOf(db)
    return store ? yield* work(store) : empty
  } finally {
    db.close()
  }
}

const isThere = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() === true

function open(path: string): Database.Database {
  return new Database(path, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS })
}

export type WithData<Row> = Row & { data: JsonRecord }

/** How much of the JSON data is read before others get their turn, in UTF-16 code units. */
const STEP_CHARS = 512 * 1024

/** A query's rows with their `data` read. Each text is let go at once: together they can be many megabytes. */
export function* rowsInSteps<Row extends object>(
  query: Database.Statement,
  ...parameters: string[]
): Steps<WithData<Row>[]> {
  const rows: WithData<Row>[] = []
  let chars = 0
  for (const row of query.iterate(...parameters) as Iterable<Row & { data: unknown }>) {
    rows.push({ ...row, data: columnRecord(row.data) })
    if (typeof row.data === 'string') chars += row.data.length
    if (chars < STEP_CHARS) continue
    chars = 0
    yield
  }
  return rows
}

/** Begins the transaction in which all of the work happens; closing the store ends it. */
function storeOf(db: Database.Database): OpencodeStore | null {
  db.exec('BEGIN')
  const tables = new Set(db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all())
  const layout1 = ['session', 'message', 'part'].every(name => tables.has(name))
  const layout2 = ['session_v2', 'session_message'].every(name => tables.has(name))
  if (tables.has('session_v2') !== layout2 || !(layout1 || layout2)) return null
  return { db, layout1, layout2, splitParts: layout2 && tables.has('session_part') }
}

/** One value of a row's JSON data, for a query; null in a damaged row. */
export const valueIn = (name: string) => `iif(json_valid(data), json_extract(data, '$.${name}'), NULL)`

/** The record in a JSON column; an empty one when there is none, so that a damaged row merely shows nothing. */
export function columnRecord(value: unknown): JsonRecord {
  return (typeof value === 'string' ? parseRecord(value) : null) ?? {}
}
