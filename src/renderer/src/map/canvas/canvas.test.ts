/*
 * Checks the geometry of the session map as plain numbers, without rendering anything. The paths
 * from mapLines are sampled into points, which must stay out of the pills that a line merely
 * passes, both around one session and between columns. Some paths are also compared as exact
 * strings, and placeCard is held to exact positions, before and after scrolling.
 */
import { expect, test } from 'vitest'
import {
  AROUND_NODE_HEIGHT,
  aroundMapLayout,
  FOREST_NODE_HEIGHT,
  type ForestMapLayout,
  type MapNode,
} from '../../../../shared/organisation/map'
import type { SessionRelation } from '../../../../shared/organisation/relations'
import { sessionTreeFor } from '../../../../shared/organisation/session-tree'
import { testWorkspace } from '../../model/test-window'
import { placeCard } from './card-place'
import { mapLines } from './edge-paths'

/** Points along a path, close to each other. */
function pointsOf(path: string): [number, number][] {
  let [x, y] = [0, 0]
  return [...path.matchAll(/([MLVHC])([^MLVHC]+)/g)].flatMap(([, command, text]) => {
    const numbers = text!.trim().split(' ').map(Number)
    const ends = command === 'V' ? [x, numbers[0]!] : command === 'H' ? [numbers[0]!, y] : numbers
    // Every command is treated as a cubic curve. A straight one takes its start as first control
    // point and its end as second, which keeps the samples on the line: V90 from 20 42 becomes 20
    // 42, 20 90, 20 90.
    const [x1, y1, x2, y2, x3, y3] = ends.length === 6 ? ends : [x, y, ...ends.slice(-2), ...ends.slice(-2)]
    const from = command === 'M' ? [x3!, y3!] : [x, y]
    const along = (t: number, a: number, b: number, c: number, d: number) =>
      (1 - t) ** 3 * a + 3 * (1 - t) ** 2 * t * b + 3 * (1 - t) * t ** 2 * c + t ** 3 * d
    const points = Array.from({ length: 101 }, (_, step): [number, number] => [
      along(step / 100, from[0]!, command === 'M' ? x3! : x1!, x2!, x3!),
      along(step / 100, from[1]!, command === 'M' ? y3! : y1!, y2!, y3!),
    ])
    ;[x, y] = [x3!, y3!]
    return points
  })
}

/**
 * A node's y is the middle of its pill, its x the left end. The 0.01 keeps a line along the upper
 * or lower edge from counting as inside through rounding.
 */
const isIn = ({ x, y, width }: MapNode, [pointX, pointY]: [number, number], height = AROUND_NODE_HEIGHT) =>
  pointX > x && pointX < x + width && Math.abs(pointY - y) < height / 2 - 0.01

test.each([
  { width: 578, parents: 1, siblings: 2, children: 9 },
  { width: 1184, parents: 1, siblings: 3, children: 6 },
  { width: 1184, parents: 15, siblings: 40, children: 33 },
  { width: 1900, parents: 3, siblings: 12, children: 90 },
])('no line around a session runs through the others: %o', ({ width, parents, siblings, children }) => {
  const ids = (prefix: string, count: number) => Array.from({ length: count }, (_, place) => prefix + place)
  const opened = (from: string, to: string): SessionRelation => ({ from, to, kind: 'opened', at: 1 })
  const relations = [
    ...ids('parent', parents).map(id => opened(id, 'middle')),
    ...ids('sibling', siblings).map(id => opened('parent0', id)),
    ...ids('child', children).map(id => opened('middle', id)),
  ]
  const all = ['middle', ...ids('parent', parents), ...ids('sibling', siblings), ...ids('child', children)]
  const tree = sessionTreeFor(relations, 'middle', [testWorkspace('w', all)])
  const layout = aroundMapLayout(tree, 'middle', 'all', width)

  const lines = mapLines(layout)
  // mapLines leaves out an edge whose node is absent, and a missing line crosses nothing. The
  // count makes sure that the check below sees them all.
  expect(lines).toHaveLength(parents + siblings + children)
  const crossed = lines.flatMap(({ from, to, path }) => {
    const others = layout.nodes.filter(({ id }) => id !== from && id !== to)
    const points = pointsOf(path)
    return others
      .filter(node => points.some(point => isIn(node, point)))
      .map(({ id }) => `${from}>${to}: ${id}`)
  })
  expect(crossed).toEqual([])
})

test('lines between columns end at the near sides, in either direction', () => {
  const nodes = [
    { id: 'a', x: 20, y: 42, width: 160 },
    { id: 'b', x: 256, y: 30, width: 160 },
    { id: 'c', x: 20, y: 90, width: 160 },
  ]
  // Each pair of letters is an edge. No node is called x, so 'ax' must yield no line.
  const edges = ['ab', 'ba', 'ac', 'ax'].map(ends => ({
    from: ends[0]!,
    to: ends[1]!,
    kind: 'opened' as const,
  }))
  const layout: ForestMapLayout = { nodes, edges, width: 0, height: 0, looseTop: null }
  // From 20 + 160 = 180 to 256, with control points 44 further in, at 224 and 212. For 'ba' the
  // ends are swapped first, hence the same string.
  const toRight = 'M180 42C224 42 212 30 256 30'
  expect(mapLines(layout).map(({ path }) => path)).toEqual([toRight, toRight, 'M180 42C290 42 290 90 180 90'])
})

test.each([0, 55, 100, 130, 205, 300])('a line from a height of %i passes a column between its pills', y => {
  const pill = (id: string, column: number, y: number) => ({ id, x: 20 + column * 236, y, width: 160 })
  // From a height of 100, a straight line would meet this column at 100 + 5 * 76 / 312, about 101,
  // close to the middle of the pill at 105, so the path has to give way.
  const between = [30, 55, 80, 105, 130, 220].map(y => pill(`between ${y}`, 1, y))
  const nodes = [pill('from', 0, y), ...between, pill('to', 2, 105)]
  const edges = [{ from: 'from', to: 'to', kind: 'aside' as const }]
  const [line] = mapLines({ nodes, edges, width: 0, height: 0, looseTop: null })
  const points = pointsOf(line!.path)
  expect(between.filter(node => points.some(point => isIn(node, point, FOREST_NODE_HEIGHT)))).toEqual([])
  expect(points.at(-1)).toEqual([492, 105])
})

// The card's left can be 900 - 264 = 636 at most. A pill that ends at 860 sends it to 700 - 10 -
// 264 = 426; one from 100 to 800 leaves room on neither side, so 636 remains.
test.each([
  ['right of its pill', { left: 100, right: 260, y: 50 }, { left: 270, top: 54 }],
  ['left where the window ends', { left: 700, right: 860, y: 50 }, { left: 426, top: 54 }],
  ['above where the window ends', { left: 100, right: 260, y: 580 }, { left: 270, top: 404 }],
  ['within a narrow window', { left: 100, right: 800, y: 580 }, { left: 636, top: 404 }],
])('the card stands %s', (_, pill, place) => {
  expect(placeCard(pill, { width: 264, height: 180 }, { left: 0, top: 0, width: 900, height: 600 })).toEqual(
    place,
  )
  // The same after scrolling.
  const moved = { left: pill.left + 500, right: pill.right + 500, y: pill.y + 300 }
  expect(
    placeCard(moved, { width: 264, height: 180 }, { left: 500, top: 300, width: 900, height: 600 }),
  ).toEqual({ left: place.left + 500, top: place.top + 300 })
})
