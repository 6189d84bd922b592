import type { SessionEntry } from '../records/lists'
import { type SessionRelation, splitTreeRelations } from './relations'
import { oldestFirst, relationsBelow, sortedChildren } from './session-tree'

export interface ForestRow extends SessionEntry {
  /** 0 for a root. */
  depth: number
}

/** All listed sessions, each once: those that are related as trees, the others beside them. */
export interface SessionForest {
  rows: ForestRow[]
  unlinked: SessionEntry[]
}

/** Roots and unlinked sessions keep the order of the entries; children come in the order in which they were related. */
export function sessionForestFor(
  relations: readonly SessionRelation[],
  entries: readonly SessionEntry[],
): SessionForest {
  const index = new Map(entries.map(entry => [entry.session.id, entry]))
  const { tree } = splitTreeRelations(relations, id => index.has(id))
  const childrenOf = sortedChildren(tree, oldestFirst)
  const linked = new Set(tree.flatMap(({ from, to }) => [from, to]))
  const withParent = new Set(tree.map(({ to }) => to))

  const rows = new Map<string, ForestRow>()
  const addRow = (id: string, depth: number) => rows.set(id, { ...index.get(id)!, depth })
  const plant = (rootId: string) => {
    addRow(rootId, 0)
    let passedOver = Number.POSITIVE_INFINITY
    for (const { relation, depth } of relationsBelow(rootId, childrenOf, new Set([rootId]))) {
      if (depth > passedOver) continue
      // What stands under another root already stays there with all that is below it.
      const stands = rows.has(relation.to)
      passedOver = stands ? depth : Number.POSITIVE_INFINITY
      if (!stands) addRow(relation.to, depth)
    }
  }
  const plantWhere = (isRoot: (id: string) => boolean) => {
    for (const id of index.keys()) if (linked.has(id) && !rows.has(id) && isRoot(id)) plant(id)
  }
  plantWhere(id => !withParent.has(id))
  // What is left goes round in a circle, or is too deep under its root.
  plantWhere(() => true)
  return { rows: [...rows.values()], unlinked: entries.filter(({ session }) => !rows.has(session.id)) }
}

/** The rows under a session's own. */
export function sessionsBelow(
  relations: readonly SessionRelation[],
  sessionId: string,
  entries: readonly SessionEntry[],
): ForestRow[] {
  const { rows } = sessionForestFor(relations, entries)
  const own = rows.findIndex(({ session }) => session.id === sessionId)
  if (own < 0) return []
  const end = rows.findIndex(({ depth }, place) => place > own && depth <= rows[own]!.depth)
  return rows.slice(own + 1, end < 0 ? undefined : end)
}

/** The lines that lead from a row to the others of its tree. */
export interface TreeGuide {
  /** The levels whose line passes the row on its way to a later one. */
  through: number[]
  /** The line of the row's own level goes on below it. */
  continues: boolean
  opensDown: boolean
}

export function treeGuidesFor(depths: readonly number[]): TreeGuide[] {
  const guides: TreeGuide[] = []
  /** For each level, whether one more row of it comes before the tree goes up past it. */
  let runsOn: boolean[] = []
  for (let place = depths.length - 1; place >= 0; place--) {
    const depth = depths[place]!
    const through = runsOn.flatMap((runs, level) => (runs && level > 0 && level < depth ? [level] : []))
    guides.push({
      through,
      continues: depth > 0 && runsOn[depth] === true,
      opensDown: depths[place + 1] === depth + 1,
    })
    runsOn = Array.from({ length: depth + 1 }, (_, level) => level === depth || runsOn[level] === true)
  }
  return guides.reverse()
}
