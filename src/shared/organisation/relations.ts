import type { TerminalSession, Workspace } from '../records/workspaces'
import type { SessionEntry } from './sidebar-order'

/** Two sessions that belong together. At most one record joins a pair, in either direction. */
export interface SessionRelation {
  /** The upper session: the opener, or the one that the other was put under. */
  from: string
  to: string
  /** "connected" is found in older stores only. */
  kind: 'opened' | 'manual' | 'connected'
  at: number
  /** The answer that a reply thread was forked from. */
  anchor?: { turnTs: string | null; turnIndex?: number }
  /** A pair that an agent made, and may take apart again. */
  source?: 'api'
  /** The person took the pair apart; the record keeps it from coming back. */
  dismissed?: true
}

/** The most levels that a tree of relations reaches up and down. */
export const MAX_TREE_DEPTH = 6

export const RELATED_ORDERS = [
  { key: 'newest', label: 'Newest first' },
  { key: 'oldest', label: 'Oldest first' },
  { key: 'name', label: 'Name' },
  { key: 'viewed', label: 'Recently viewed' },
] as const

export type RelatedOrder = (typeof RELATED_ORDERS)[number]['key']

/** Every session with its workspace, by the session's id. */
export function sessionIndex(workspaces: readonly Workspace[]): Map<string, SessionEntry> {
  return new Map(
    workspaces.flatMap(workspace =>
      (workspace.sessions ?? []).map(session => [session.id, { workspace, session }] as const),
    ),
  )
}

/** The sessions that were forked from an answer of another one. */
export function threadSessionIds(relations: readonly SessionRelation[]): Set<string> {
  return new Set(
    relations
      .filter(relation => !relation.dismissed && relation.kind === 'opened' && relation.anchor)
      .map(relation => relation.to),
  )
}

/** The sessions that lists leave out: reply threads, and the background sessions of scheduled prompts. */
export function unlistedSessionIds(
  relations: readonly SessionRelation[],
  workspaces: readonly Workspace[],
): Set<string> {
  const ids = threadSessionIds(relations)
  for (const { session } of sessionIndex(workspaces).values()) if (session.hidden) ids.add(session.id)
  return ids
}

/** The workspaces without the sessions in `threadIds`, apart from those on screen. */
export function withoutThreadSessions(
  workspaces: readonly Workspace[],
  threadIds: ReadonlySet<string>,
  onScreen: readonly string[] = [],
): readonly Workspace[] {
  if (threadIds.size === 0) return workspaces
  const listed = (session: TerminalSession) => !threadIds.has(session.id) || onScreen.includes(session.id)
  return workspaces.map(workspace =>
    workspace.sessions.every(listed)
      ? workspace
      : { ...workspace, sessions: workspace.sessions.filter(listed) },
  )
}
