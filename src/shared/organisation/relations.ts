import { groupBy } from '../group-by'
import type { SessionEntry } from '../records/lists'
import type { TerminalSession, Workspace } from '../records/workspaces'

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

/** Every session with its workspace, by the session's id. */
export function sessionIndex(workspaces: readonly Workspace[]): Map<string, SessionEntry> {
  return new Map(
    workspaces.flatMap(workspace =>
      (workspace.sessions ?? []).map(session => [session.id, { workspace, session }] as const),
    ),
  )
}

/**
 * What places a session under another one, and what only ties the two. Whoever put a session under another by hand
 * decided its place: of several such pairs the newest counts, and no other pair places that session.
 */
interface RelationSplit {
  tree: SessionRelation[]
  aside: SessionRelation[]
}

export function splitTreeRelations(
  relations: readonly SessionRelation[],
  present: (sessionId: string) => boolean,
): RelationSplit {
  const shown = relations.filter(
    ({ dismissed, from, to }) => !dismissed && from !== to && present(from) && present(to),
  )
  const byHand = new Map<string, SessionRelation>()
  for (const relation of shown) {
    if (relation.kind !== 'manual') continue
    const known = byHand.get(relation.to)
    if (!known || relation.at > known.at) byHand.set(relation.to, relation)
  }
  const places = (relation: SessionRelation) => (byHand.get(relation.to) ?? relation) === relation
  return { tree: shown.filter(places), aside: shown.filter(relation => !places(relation)) }
}

/** What lines show to those who see them, for each session that stands under another one: "opened by Checkout". */
export function parentsInWords(
  relations: readonly SessionRelation[],
  index: ReadonlyMap<string, SessionEntry>,
): Map<string, string> {
  const words = new Map<string, string>()
  for (const { from, to, kind } of splitTreeRelations(relations, id => index.has(id)).tree) {
    const tie = kind === 'opened' ? 'opened by' : 'under'
    if (!words.has(to)) words.set(to, `${tie} ${index.get(from)!.session.name}`)
  }
  return words
}

/** Whether the child would end up above itself if it were put under the parent. */
export function wouldMakeLoop(
  relations: readonly SessionRelation[],
  parentId: string,
  childId: string,
  workspaces: readonly Workspace[],
): boolean {
  const index = sessionIndex(workspaces)
  const parentsOf = groupBy(splitTreeRelations(relations, id => index.has(id)).tree, ({ to }) => to)
  const above = new Set([parentId])
  for (const id of above) {
    if (id === childId) return true
    for (const { from } of parentsOf.get(id) ?? []) above.add(from)
  }
  return false
}

/** The pairs made by hand that keep the child elsewhere, though it is related to this parent as well. */
export function handParentsInTheWay(
  relations: readonly SessionRelation[],
  parentId: string,
  childId: string,
  workspaces: readonly Workspace[],
): SessionRelation[] {
  const index = sessionIndex(workspaces)
  const intoChild = relations.filter(
    ({ dismissed, from, to }) => !dismissed && to === childId && index.has(from) && index.has(to),
  )
  const own = intoChild.find(({ from }) => from === parentId)
  if (!own) return []
  return intoChild.filter(
    relation =>
      relation !== own && relation.kind === 'manual' && (own.kind !== 'manual' || relation.at > own.at),
  )
}

/** Whether a session was forked from an answer of the other one. */
export const isAnchored = ({ dismissed, kind, anchor }: SessionRelation) =>
  !dismissed && kind === 'opened' && !!anchor

/** The sessions that were forked from an answer of another one. */
export function threadSessionIds(relations: readonly SessionRelation[]): Set<string> {
  return new Set(relations.filter(isAnchored).map(({ to }) => to))
}

/** When a reply thread was forked; null for any other session. */
export const threadForkedAt = (relations: readonly SessionRelation[], sessionId: string): number | null =>
  relations.find(relation => relation.to === sessionId && isAnchored(relation))?.at ?? null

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
