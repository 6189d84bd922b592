/*
 * Pins exact coordinates and edge order for the two map layouts, so changing a spacing constant or
 * the drawing order fails here. Small helpers build relations and rows from one-letter ids and
 * flatten the results for comparison. The second layout gets its tree from sessionTreeFor, so that
 * test also depends on how relations become a tree.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../records/workspaces'
import { aroundMapLayout, forestMapLayout, spread } from './map'
import type { SessionRelation } from './relations'
import { sessionTreeFor } from './session-tree'

const opened = (from: string, to: string, at = 0): SessionRelation => ({ from, to, kind: 'opened', at })
const byHand = (from: string, to: string, at = 0): SessionRelation => ({ from, to, kind: 'manual', at })
/**
 * "b1" is row b at depth 1, so ids and depths are one character each.
 */
const rowsOf = (text: string) => text.split(' ').map(row => ({ id: row[0]!, depth: Number(row[1]) }))
const places = (nodes: { id: string; x: number; y: number }[]) =>
  Object.fromEntries(nodes.map(({ id, x, y }) => [id, [x, y]]))
const lines = (edges: { from: string; to: string; kind: string }[]) =>
  edges.map(({ from, to, kind }) => `${from}>${to} ${kind}`)

test('draws trees to the right and loose sessions below', () => {
  // The leaves b and c take 30 and 55, and a sits midway at 42.5. The cursor then stands at 86,
  // and the gap of 30 puts d at 116, with its upper edge at 106.
  const layout = forestMapLayout(rowsOf('a0 b1 c1'), ['d'], [opened('a', 'b'), byHand('a', 'c')])
  expect(places(layout.nodes)).toEqual({ b: [256, 30], c: [256, 55], a: [20, 42.5], d: [20, 116] })
  expect(layout).toMatchObject({ looseTop: 106, width: 436, height: 146 })
  expect(lines(layout.edges)).toEqual(['a>b opened', 'a>c hand'])
  expect(forestMapLayout([], ['d'], [])).toMatchObject({ looseTop: 20, nodes: [{ id: 'd', y: 30 }] })
  expect(forestMapLayout([], [], [])).toEqual({ nodes: [], edges: [], width: 200, height: 0, looseTop: null })
})

test('draws each pair once, then second parents, then what a hand set aside', () => {
  const relations = [
    opened('a', 'b'),
    opened('b', 'a'),
    opened('c', 'b'),
    opened('d', 'e', 1),
    byHand('a', 'e', 2),
    byHand('c', 'e', 3),
  ]
  // Drawing a>b also marks b>a as drawn, so the reverse relation adds no line. For e the newest
  // hand-made pair, c at 3, wins over a at 2, which leaves a>e and d>e for the end.
  const { edges } = forestMapLayout(rowsOf('a0 b1 c0 e1'), ['d'], relations)
  expect(lines(edges)).toEqual(['a>b opened', 'c>e hand', 'c>b opened', 'd>e aside', 'a>e hand'])
})

test('draws one session in the middle of those around it', () => {
  const workspace = {
    id: 'w',
    sessions: [...'gpm12oxyuv'].map(id => ({ id, name: id })),
  } as unknown as Workspace
  const relations = [
    opened('g', 'p'),
    opened('p', 'm'),
    opened('p', '1', 3),
    opened('p', '2', 2),
    opened('m', 'x', 3),
    opened('m', 'y', 2),
    opened('x', 'u'),
    opened('u', 'v'),
    opened('m', 'o'),
    byHand('v', 'o', 1),
  ]
  // What was put under another session is only tied to the one in the middle.
  const tree = sessionTreeFor(relations, 'm', [workspace])
  // Taking o out of the descendants leaves only u and v to be counted below x; as an "other"
  // session it goes to a side column instead.
  const withoutTied = { ...tree, descendants: tree.descendants.filter(({ session }) => session.id !== 'o') }
  const other = tree.descendants.find(({ session }) => session.id === 'o')!
  const layout = aroundMapLayout({ ...withoutTied, other: [other] }, 'm', 'all', 1000)

  // The note about g takes y 33 and pushes the parent row down by 34 to 67. The sides start 110
  // lower at 177, and their two rows centre m at 199.
  expect(layout.aboveNote).toEqual({ count: 1, x: 500, y: 33 })
  expect(places(layout.nodes)).toEqual({
    p: [420, 67],
    m: [405, 199],
    1: [20, 177],
    o: [20, 221],
    2: [820, 177],
    x: [333, 331],
    y: [507, 331],
  })
  expect(layout.belowNotes).toEqual([{ id: 'x', count: 2, x: 339, y: 358 }])
  expect(layout.height).toBe(386)
  expect(lines(layout.edges)).toEqual([
    'p>m opened',
    'm>1 beside',
    'm>o hand',
    'm>2 beside',
    'm>x opened',
    'm>y opened',
  ])

  const alone = { ancestors: [], siblings: [], descendants: [], other: [] }
  // A view width of 0 falls back to the minimum, 190 + 2 * (160 + 20 + 14) = 578.
  expect(aroundMapLayout(alone, 'm', 'all', 0)).toMatchObject({ width: 578, height: 66, nodes: [{ y: 33 }] })
  expect(aroundMapLayout(tree, 'm', 'beside', 1000)).toMatchObject({ aboveNote: null, belowNotes: [] })
})

test('fills rows and centres the last one by itself', () => {
  // Each pill takes 174 with its gap, so five fit into 960 and two are left for the second row.
  expect(spread(7, 160, 500, 960)).toEqual([
    ...[72, 246, 420, 594, 768].map(x => ({ x, row: 0 })),
    ...[333, 507].map(x => ({ x, row: 1 })),
  ])
})
