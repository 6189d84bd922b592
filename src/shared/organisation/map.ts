import type { RelationPart } from './related-parts'
import { type SessionRelation, splitTreeRelations } from './relations'
import type { SessionTree, TreeSession } from './session-tree'

/** A session's pill on the map. Everything is in pixels of the unscaled drawing. */
export interface MapNode {
  id: string
  /** The left edge. */
  x: number
  /** The middle, not the top: the layouts have pills of different heights. */
  y: number
  width: number
}

export type MapEdgeKind = 'opened' | 'hand' | 'beside' | 'aside'

export interface MapEdge {
  from: string
  to: string
  kind: MapEdgeKind
}

/** Tells of sessions that the map leaves out near a node. */
interface MapMoreNote {
  count: number
  x: number
  y: number
  /** The child that they are under; missing for those above the parents. */
  id?: string
}

export const MAP_PADDING = 20

const edgeKindOf = (kind: SessionRelation['kind']): 'hand' | 'opened' =>
  kind === 'manual' ? 'hand' : 'opened'

const FOREST_NODE_WIDTH = 160
export const FOREST_NODE_HEIGHT = 20
/** From one level to the next. */
const FOREST_COLUMN_STEP = 236
export const FOREST_ROW_STEP = 25
/** After each session that has others below it. */
const FOREST_FAMILY_GAP = 6
/** Between the trees and the sessions that are in none. */
const FOREST_LOOSE_GAP = 30

export interface ForestMapLayout {
  nodes: MapNode[]
  edges: MapEdge[]
  width: number
  height: number
  /** The upper edge of the first session that is in no tree; null without one. */
  looseTop: number | null
}

/** Draws every session: trees that grow to the right, and the loose sessions below them. */
export function forestMapLayout(
  rows: readonly { id: string; depth: number }[],
  unlinked: readonly string[],
  relations: readonly SessionRelation[],
): ForestMapLayout {
  const parents = parentsByRow(rows)
  const children = new Map<string, string[]>()
  for (const [id, parent] of parents) {
    if (parent !== null) children.set(parent, [...(children.get(parent) ?? []), id])
  }

  const nodes: MapNode[] = []
  let cursor = MAP_PADDING + FOREST_NODE_HEIGHT / 2
  const add = (id: string, depth: number, y: number) => {
    nodes.push({ id, x: MAP_PADDING + depth * FOREST_COLUMN_STEP, y, width: FOREST_NODE_WIDTH })
    return y
  }
  const place = (id: string, depth: number): number => {
    const below = (children.get(id) ?? []).map(child => place(child, depth + 1))
    const y = below.length > 0 ? (Math.min(...below) + Math.max(...below)) / 2 : cursor
    cursor += below.length > 0 ? FOREST_FAMILY_GAP : FOREST_ROW_STEP
    return add(id, depth, y)
  }
  for (const [id, parent] of parents) if (parent === null) place(id, 0)

  let looseTop: number | null = null
  if (unlinked.length > 0) {
    if (nodes.length > 0) cursor += FOREST_LOOSE_GAP
    looseTop = cursor - FOREST_NODE_HEIGHT / 2
    for (const id of unlinked) {
      add(id, 0, cursor)
      cursor += FOREST_ROW_STEP
    }
  }
  const deepest = Math.max(0, ...rows.map(({ depth }) => depth))
  return {
    nodes,
    edges: forestEdges(parents, unlinked, relations),
    width: 2 * MAP_PADDING + deepest * FOREST_COLUMN_STEP + FOREST_NODE_WIDTH,
    height: nodes.length > 0 ? cursor - FOREST_ROW_STEP + FOREST_NODE_HEIGHT / 2 + MAP_PADDING : 0,
    looseTop,
  }
}

/** Each row's id with that of the row it stands under; null for a root. */
function parentsByRow(rows: readonly { id: string; depth: number }[]): Map<string, string | null> {
  const path: string[] = []
  const parents = new Map<string, string | null>()
  for (const { id, depth } of rows) {
    path.length = Math.min(depth, path.length)
    parents.set(id, (depth > 0 && path[depth - 1]) || null)
    path[depth] = id
  }
  return parents
}

function forestEdges(
  parents: ReadonlyMap<string, string | null>,
  unlinked: readonly string[],
  relations: readonly SessionRelation[],
): MapEdge[] {
  const loose = new Set(unlinked)
  const { tree, aside } = splitTreeRelations(relations, id => parents.has(id) || loose.has(id))
  const pair = (from: string, to: string) => `${from}\n${to}`
  const kinds = new Map(tree.map(({ from, to, kind }) => [pair(from, to), edgeKindOf(kind)]))

  const edges: MapEdge[] = []
  const drawn = new Set<string>()
  const draw = (from: string, to: string) => {
    edges.push({ from, to, kind: kinds.get(pair(from, to)) ?? 'opened' })
    drawn.add(pair(from, to)).add(pair(to, from))
  }
  for (const [id, parent] of parents) if (parent !== null) draw(parent, id)
  // What else opened a session, and links between the trees.
  for (const { from, to } of tree) {
    if (!drawn.has(pair(from, to)) && parents.has(from) && parents.has(to)) draw(from, to)
  }
  for (const { from, to, kind } of aside) edges.push({ from, to, kind: kind === 'manual' ? 'hand' : 'aside' })
  return edges
}

const AROUND_NODE_WIDTH = 160
const AROUND_CENTER_WIDTH = 190
export const AROUND_NODE_HEIGHT = 26
export const AROUND_GAP_X = 14
export const AROUND_ROW_STEP = 44
/** From the parents to the middle, and from there to the children. */
const AROUND_LEVEL_GAP = 110
/** Room under each row of children for what is said of those below them. */
export const AROUND_BELOW_NOTE = 22
const AROUND_ABOVE_NOTE = 34

export interface AroundMapLayout {
  nodes: MapNode[]
  edges: MapEdge[]
  width: number
  height: number
  centerId: string
  belowNotes: MapMoreNote[]
  aboveNote: MapMoreNote | null
}

/** Places equal pills in centred rows. */
export function spread(
  count: number,
  width: number,
  centerX: number,
  available: number,
): { x: number; row: number }[] {
  const step = width + AROUND_GAP_X
  const perRow = Math.max(1, Math.floor((available + AROUND_GAP_X) / step))
  return Array.from({ length: count }, (_, place) => {
    const row = Math.floor(place / perRow)
    const inRow = Math.min(perRow, count - row * perRow)
    return { x: centerX - (inRow * step - AROUND_GAP_X) / 2 + (place % perRow) * step, row }
  })
}

/** Draws one session in the middle: its parents above, its children below, the others at its sides. */
export function aroundMapLayout(
  tree: SessionTree,
  centerId: string,
  part: RelationPart,
  viewWidth: number,
): AroundMapLayout {
  const width = Math.max(
    viewWidth,
    AROUND_CENTER_WIDTH + 2 * (AROUND_NODE_WIDTH + MAP_PADDING + AROUND_GAP_X),
  )
  const centerX = width / 2
  const inRows = (count: number) => spread(count, AROUND_NODE_WIDTH, centerX, width - 2 * MAP_PADDING)
  const shown = <Item>(key: RelationPart, items: readonly Item[]) =>
    part === 'all' || part === key ? items : []
  const isNear = ({ depth }: TreeSession) => depth === 1

  const nodes: MapNode[] = []
  const edges: MapEdge[] = []
  const add = (id: string, x: number, y: number, nodeWidth = AROUND_NODE_WIDTH) =>
    nodes.push({ id, x, y, width: nodeWidth })

  const above = shown('above', tree.ancestors)
  const parents = above.filter(isNear)
  const farther = above.length - parents.length
  let top = MAP_PADDING + AROUND_NODE_HEIGHT / 2
  const aboveNote = farther > 0 ? { count: farther, x: centerX, y: top } : null
  if (aboveNote) top += AROUND_ABOVE_NOTE

  const parentPlaces = inRows(parents.length)
  for (const [place, { session, kind }] of parents.entries()) {
    const { x, row } = parentPlaces[place]!
    add(session.id, x, top + row * AROUND_ROW_STEP)
    edges.push({ from: session.id, to: centerId, kind: edgeKindOf(kind) })
  }

  const beside = [
    ...shown('beside', tree.siblings).map(({ session }) => ({ id: session.id, kind: 'beside' as const })),
    ...shown('also', tree.other).map(({ session }) => ({ id: session.id, kind: 'hand' as const })),
  ]
  const columns = [
    { x: MAP_PADDING, items: beside.filter((_, place) => place % 2 === 0) },
    { x: width - MAP_PADDING - AROUND_NODE_WIDTH, items: beside.filter((_, place) => place % 2 === 1) },
  ]
  const sideHeight = (Math.max(1, ...columns.map(({ items }) => items.length)) - 1) * AROUND_ROW_STEP
  const lastParentRow = parentPlaces.at(-1)?.row
  const sideTop = lastParentRow === undefined ? top : top + lastParentRow * AROUND_ROW_STEP + AROUND_LEVEL_GAP
  add(centerId, centerX - AROUND_CENTER_WIDTH / 2, sideTop + sideHeight / 2, AROUND_CENTER_WIDTH)
  for (const { x, items } of columns) {
    for (const [row, { id, kind }] of items.entries()) {
      add(id, x, sideTop + row * AROUND_ROW_STEP)
      edges.push({ from: centerId, to: id, kind })
    }
  }

  const below = shown('below', tree.descendants)
  const children = below.filter(isNear)
  const childPlaces = inRows(children.length)
  const lowerTop = sideTop + sideHeight + AROUND_LEVEL_GAP
  const belowNotes: MapMoreNote[] = []
  let bottom = sideTop + sideHeight + AROUND_NODE_HEIGHT / 2
  for (const [place, child] of children.entries()) {
    const { id } = child.session
    const { x, row } = childPlaces[place]!
    const y = lowerTop + row * (AROUND_ROW_STEP + AROUND_BELOW_NOTE)
    add(id, x, y)
    edges.push({ from: centerId, to: id, kind: edgeKindOf(child.kind) })
    const next = children[place + 1]
    const count = (next ? below.indexOf(next) : below.length) - below.indexOf(child) - 1
    if (count > 0) belowNotes.push({ id, count, x: x + 6, y: y + AROUND_NODE_HEIGHT / 2 + 14 })
    bottom = y + AROUND_NODE_HEIGHT / 2 + AROUND_BELOW_NOTE
  }
  return { nodes, edges, width, height: bottom + MAP_PADDING, centerId, belowNotes, aboveNote }
}
