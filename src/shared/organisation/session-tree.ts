/*
 * Works out which sessions stand above, beside and below one session, from relations that point
 * from one session to another. `sessionTreeFor` splits them into a tree and the rest set aside,
 * then fills its lists one after another against one shared set of placed ids, so the order of
 * these steps decides where a session lands when several lists would fit. The lookups of children
 * and parents sort with the comparison for the chosen order. `parentSessionsOf` builds on the same
 * index and split, but looks one level up only.
 */
import { groupBy } from '../group-by'
import type { SessionEntry } from '../records/lists'
import type { Workspace } from '../records/workspaces'
import { type SessionRelation, sessionIndex, splitTreeRelations } from './relations'

/** The most levels that a tree of relations reaches up and down. */
const MAX_TREE_DEPTH = 6

/**
 * The keys make up `RelatedOrder`. `comparisonFor` lets 'newest' fall through its branches, so a
 * key added here without a branch there sorts newest first.
 */
export const RELATED_ORDERS = [
  { key: 'newest', label: 'Newest first' },
  { key: 'oldest', label: 'Oldest first' },
  { key: 'name', label: 'Name' },
  { key: 'viewed', label: 'Recently viewed' },
] as const

export type RelatedOrder = (typeof RELATED_ORDERS)[number]['key']

/** A session with what relates it to the one next to it. */
export interface RelatedSession extends SessionEntry {
  kind: SessionRelation['kind']
  at: number
}

export interface TreeSession extends RelatedSession {
  /** How many levels it is away, from 1 to `MAX_TREE_DEPTH`. */
  depth: number
}

/** What is around one session. Each session is listed once, in the first list that it fits. */
export interface SessionTree {
  /** From the farthest to the parents. */
  ancestors: TreeSession[]
  /** The other children of its parents. */
  siblings: TreeSession[]
  /** Each followed by what is below it. */
  descendants: TreeSession[]
  /** Related to the session without a place near it. */
  other: RelatedSession[]
}

interface Candidate {
  id: string
  at: number
}

type Comparison = (a: Candidate, b: Candidate) => number

export function sessionTreeFor(
  relations: readonly SessionRelation[],
  sessionId: string,
  workspaces: readonly Workspace[],
  order: RelatedOrder = 'newest',
  viewedIds: readonly string[] = [],
): SessionTree {
  const index = sessionIndex(workspaces)
  if (!index.has(sessionId)) return { ancestors: [], siblings: [], descendants: [], other: [] }
  const { tree, aside } = splitTreeRelations(relations, id => index.has(id))
  const compare = comparisonFor(order, index, viewedIds)
  const childrenOf = sortedChildren(tree, compare)
  const parentsOf = sortedParents(tree, compare)

  // Holds the session itself from the start, so a cycle can't list it as its own relative. `place`
  // returns the set, which is truthy, for a new id and false for a known one: it filters and marks
  // in one go.
  const placed = new Set([sessionId])
  const place = (id: string) => !placed.has(id) && placed.add(id)
  const entryOf = (id: string, { kind, at }: SessionRelation) => ({ ...index.get(id)!, kind, at })
  const compareEntries = (a: RelatedSession, b: RelatedSession) =>
    compare({ id: a.session.id, at: a.at }, { id: b.session.id, at: b.at })

  // Has to run before the ancestors are sought: it fills `placed`, so a session that a cycle puts
  // both below and above counts as below.
  const descendants = relationsBelow(sessionId, childrenOf, placed).map(({ relation, depth }) => ({
    ...entryOf(relation.to, relation),
    depth,
  }))

  const ancestors: TreeSession[] = []
  let level = [sessionId]
  // Climbs level by level, so an ancestor reachable by two ways gets the shorter distance. In a
  // cycle `place` lets nothing through twice, `level` runs empty and the loop ends early.
  for (let depth = 1; depth <= MAX_TREE_DEPTH && level.length > 0; depth++) {
    const above = level.flatMap(parentsOf).filter(relation => place(relation.from))
    ancestors.push(...above.map(relation => ({ ...entryOf(relation.from, relation), depth })))
    level = above.map(relation => relation.from)
  }
  ancestors.sort((a, b) => b.depth - a.depth || compareEntries(a, b))

  // Needs the sorted ancestors, whose order groups the siblings by parent. One with two of these
  // parents is listed under the first; the session itself is in `placed` and drops out.
  const siblings = ancestors
    .filter(({ depth }) => depth === 1)
    .flatMap(({ session }) => childrenOf(session.id))
    .filter(relation => place(relation.to))
    .map(relation => ({ ...entryOf(relation.to, relation), depth: 1 }))

  const other: RelatedSession[] = []
  for (const relation of aside) {
    if (relation.from !== sessionId && relation.to !== sessionId) continue
    const id = relation.from === sessionId ? relation.to : relation.from
    if (place(id)) other.push(entryOf(id, relation))
  }
  return { ancestors, siblings, descendants, other: other.sort(compareEntries) }
}

/** The sessions right above one, the latest relation first. */
export function parentSessionsOf(
  relations: readonly SessionRelation[],
  sessionId: string,
  workspaces: readonly Workspace[],
): RelatedSession[] {
  const index = sessionIndex(workspaces)
  const parents = new Map<string, RelatedSession>()
  for (const { from, to, kind, at } of splitTreeRelations(relations, id => index.has(id)).tree) {
    const known = parents.get(from)
    // When one parent has several relations to the session, the greatest `at` wins; on a tie the
    // first one met stays.
    if (to === sessionId && (!known || at > known.at)) parents.set(from, { ...index.get(from)!, kind, at })
  }
  return [...parents.values()].sort((a, b) => b.at - a.at)
}

type RelationsOf = (sessionId: string) => readonly SessionRelation[]

/** Goes down from a session, marking in `placed` what it meets. What is marked already is passed over. */
export function relationsBelow(
  sessionId: string,
  childrenOf: RelationsOf,
  placed: Set<string>,
): { relation: SessionRelation; depth: number }[] {
  const found: { relation: SessionRelation; depth: number }[] = []
  const walk = (id: string, depth: number) => {
    // A child found at depth 6 is still listed, but the call for its own children gets 7 and
    // returns.
    if (depth > MAX_TREE_DEPTH) return
    for (const relation of childrenOf(id)) {
      if (placed.has(relation.to)) continue
      // Marked before the step down, or a cycle would lead back into it.
      placed.add(relation.to)
      found.push({ relation, depth })
      walk(relation.to, depth + 1)
    }
  }
  walk(sessionId, 1)
  return found
}

/** Sorts each list once, when it is asked for. */
export function sortedChildren(tree: readonly SessionRelation[], compare: Comparison): RelationsOf {
  return sortedRelations(
    tree,
    relation => relation.from,
    relation => relation.to,
    compare,
  )
}

function sortedParents(tree: readonly SessionRelation[], compare: Comparison): RelationsOf {
  return sortedRelations(
    tree,
    relation => relation.to,
    relation => relation.from,
    compare,
  )
}

function sortedRelations(
  tree: readonly SessionRelation[],
  near: (relation: SessionRelation) => string,
  far: (relation: SessionRelation) => string,
  compare: Comparison,
): RelationsOf {
  const groups = groupBy(tree, near)
  const sorted = new Map<string, readonly SessionRelation[]>()
  return id => {
    const known = sorted.get(id)
    if (known) return known
    // Sorts the group in place and hands out that same array at every later call, so callers must
    // not change it.
    const relations = (groups.get(id) ?? []).sort((a, b) =>
      compare({ id: far(a), at: a.at }, { id: far(b), at: b.at }),
    )
    sorted.set(id, relations)
    return relations
  }
}

export const oldestFirst: Comparison = (a, b) => a.at - b.at
const newestFirst: Comparison = (a, b) => b.at - a.at

const names = new Intl.Collator(undefined, { numeric: true })

function comparisonFor(
  order: RelatedOrder,
  index: ReadonlyMap<string, SessionEntry>,
  viewedIds: readonly string[],
): Comparison {
  if (order === 'oldest') return oldestFirst
  if (order === 'name') {
    const nameOf = ({ id }: Candidate) => index.get(id)!.session.name
    return (a, b) => names.compare(nameOf(a), nameOf(b)) || newestFirst(a, b)
  }
  if (order === 'viewed') {
    // Without the inner set a repeated id would keep its last place: ['c', 'a', 'c'] would put c
    // at 2, level with sessions never viewed, which get `places.size`. With it c is 0, a is 1 and
    // the others are 2.
    const places = new Map([...new Set(viewedIds)].map((id, place) => [id, place]))
    const placeOf = ({ id }: Candidate) => places.get(id) ?? places.size
    return (a, b) => placeOf(a) - placeOf(b) || newestFirst(a, b)
  }
  return newestFirst
}
