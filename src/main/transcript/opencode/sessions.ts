import type { OpencodeStore } from './database'

/** A top-level session of a folder. */
export interface FoundSession {
  id: string
  title: string
  /** When it last changed, in milliseconds since the epoch. */
  updated: number
}

/** Which layout holds a session; one that is in both belongs to the newer. */
export function sessionVersion({ db, layout1, layout2 }: OpencodeStore, id: string): 1 | 2 | null {
  const has = (table: string) => db.prepare(`SELECT 1 FROM ${table} WHERE id = ?`).get(id) !== undefined
  if (layout2 && has('session_v2')) return 2
  return layout1 && has('session') ? 1 : null
}

/** The store's sessions, each once, as something to select from. */
export function sessionRows({ layout1, layout2 }: OpencodeStore): string {
  const columns = 'id, title, directory, parent_id, time_updated'
  const older = `SELECT ${columns} FROM session`
  const newer = `SELECT ${columns} FROM session_v2`
  if (!layout2) return `(${older})`
  if (!layout1) return `(${newer})`
  return `(${newer} UNION ALL ${older} WHERE NOT EXISTS (SELECT 1 FROM session_v2 WHERE session_v2.id = session.id))`
}
