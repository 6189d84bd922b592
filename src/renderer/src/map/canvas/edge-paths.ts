import {
  AROUND_BELOW_NOTE,
  AROUND_GAP_X,
  AROUND_NODE_HEIGHT,
  AROUND_ROW_STEP,
  type AroundMapLayout,
  FOREST_ROW_STEP,
  type ForestMapLayout,
  type MapEdge,
  type MapNode,
} from '../../../../shared/organisation/map'

/** How far a line between two columns stands out from its ends before it bends. */
const BEND = 44
/** How far a line between two pills of one column goes round the right. */
const BULGE = 110
/** A line that bends over more would run through the pills at the sides. */
const LONGEST_BEND = 150

/** An edge that can be drawn. */
export interface MapLine extends MapEdge {
  path: string
}

/** The lines of a layout, without those that lead to sessions it doesn't show. */
export function mapLines(layout: ForestMapLayout | AroundMapLayout): MapLine[] {
  const nodes = new Map(layout.nodes.map(node => [node.id, node]))
  const pathOf = 'centerId' in layout ? pathsAround(layout, nodes) : forestPaths(layout)
  return layout.edges.flatMap(edge => {
    const from = nodes.get(edge.from)
    const to = nodes.get(edge.to)
    return from && to ? [{ ...edge, path: pathOf(from, to) }] : []
  })
}

const endOf = ({ x, width }: MapNode) => x + width
const middleOf = ({ x, width }: MapNode) => x + width / 2

/** Lines from column to column. On their way they pass between the pills of the columns that lie between. */
function forestPaths({ nodes }: ForestMapLayout) {
  const columns = new Map<number, number[]>()
  for (const { x, y } of nodes) columns.set(x, [...(columns.get(x) ?? []), y])
  const columnsBetween = (start: number, end: number) =>
    [...columns].filter(([x]) => x > start && x < end).sort(([a], [b]) => a - b)

  return function pathOf(a: MapNode, b: MapNode): string {
    if (a.x > endOf(b)) return pathOf(b, a)
    let x = endOf(a)
    let { y } = a
    let path = `M${x} ${y}`
    if (b.x <= x) {
      const end = endOf(b)
      return `${path}C${x + BULGE} ${y} ${end + BULGE} ${b.y} ${end} ${b.y}`
    }
    const bendTo = (nextX: number, nextY: number) => {
      path += `C${x + BEND} ${y} ${nextX - BEND} ${nextY} ${nextX} ${nextY}`
      x = nextX
      y = nextY
    }
    for (const [columnX, ys] of columnsBetween(x, b.x)) {
      const straight = y + ((b.y - y) * (columnX - x)) / (b.x - x)
      bendTo(columnX, freeHeight(ys, straight))
      x += a.width
      path += `H${x}`
    }
    bendTo(b.x, b.y)
    return path
  }
}

/** The height nearest to the wanted one at which a line passes no pill of a column. */
function freeHeight(ys: readonly number[], wanted: number): number {
  const room = FOREST_ROW_STEP / 2
  const isFree = (y: number) => ys.every(pill => Math.abs(pill - y) >= room)
  return [wanted, ...ys.flatMap(y => [y - room, y + room])]
    .filter(isFree)
    .reduce((nearest, y) => (Math.abs(y - wanted) < Math.abs(nearest - wanted) ? y : nearest))
}

/** Lines from the middle: straight to the sides, and up and down past the rows that lie between. */
function pathsAround({ edges, centerId }: AroundMapLayout, nodes: ReadonlyMap<string, MapNode>) {
  const center = nodes.get(centerId)!
  const nodesOf = (isWanted: (edge: MapEdge) => boolean, otherEnd: 'from' | 'to') =>
    edges.filter(isWanted).map(edge => nodes.get(edge[otherEnd])!)
  const parents = nodesOf(({ to }) => to === centerId, 'from')
  const others = nodesOf(({ from }) => from === centerId, 'to')
  const besideEnd = lowestBeside(center, others)
  const above = rowsOf(parents).reverse()
  const below = rowsOf(others.filter(({ y }) => y > besideEnd))

  return (from: MapNode, to: MapNode): string => {
    const other = from === center ? to : from
    if (to === center) return pathThroughRows(center, other, above, -1)
    if (other.y > besideEnd) return pathThroughRows(center, other, below, 1)
    const [start, end] = other.x < center.x ? [endOf(other), center.x] : [other.x, endOf(center)]
    return `M${start} ${other.y}L${end} ${center.y}`
  }
}

/** Where the columns at the sides end. What is below the middle follows after a wider gap. */
const lowestBeside = (center: MapNode, others: readonly MapNode[]) =>
  others
    .map(({ y }) => y)
    .sort((a, b) => a - b)
    .reduce((lowest, y) => (y - lowest > AROUND_ROW_STEP ? lowest : Math.max(lowest, y)), center.y)

/** From top to bottom. */
function rowsOf(nodes: readonly MapNode[]): MapNode[][] {
  const rows = new Map<number, MapNode[]>()
  for (const node of nodes) rows.set(node.y, [...(rows.get(node.y) ?? []), node])
  return [...rows.values()].sort(([a], [b]) => a!.y - b!.y)
}

/** Up or down from the middle: between the pills of the rows on the way, nearest first, and then to the other pill. */
function pathThroughRows(
  center: MapNode,
  target: MapNode,
  rows: readonly (readonly MapNode[])[],
  direction: 1 | -1,
): string {
  const half = (direction * AROUND_NODE_HEIGHT) / 2
  const passed = rows.slice(
    0,
    rows.findIndex(row => row.includes(target)),
  )
  let x = middleOf(center)
  let y = center.y + half
  let path = `M${x} ${y}`
  const goTo = (nextY: number) => {
    if (nextY === y) return
    y = nextY
    path += `V${y}`
  }
  const bendTo = (nextX: number, nextY: number) => {
    const between = (y + nextY) / 2
    path += `C${x} ${between} ${nextX} ${between} ${nextX} ${nextY}`
    x = nextX
    y = nextY
  }

  const bendStart = rows[0]![0]!.y - half - direction * LONGEST_BEND
  goTo(direction > 0 ? Math.max(y, bendStart) : Math.min(y, bendStart))
  for (const row of passed) {
    const rowY = row[0]!.y
    bendTo(nearestGap(row, middleOf(target)), rowY - half)
    // What is said of a session's children stands right under it.
    goTo(rowY + half + (direction > 0 ? AROUND_BELOW_NOTE : 0))
  }
  bendTo(middleOf(target), target.y - half)
  return path
}

/** The middle of a gap between the pills of a row, or beside them. */
function nearestGap(row: readonly MapNode[], x: number): number {
  const gaps = [row[0]!.x - AROUND_GAP_X / 2, ...row.map(node => endOf(node) + AROUND_GAP_X / 2)]
  return gaps.reduce((nearest, gap) => (Math.abs(gap - x) < Math.abs(nearest - x) ? gap : nearest))
}
