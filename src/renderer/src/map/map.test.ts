/*
 * Checks the map's arithmetic and list handling without rendering anything: zoom steps, scrolling,
 * the way back and the search. The functions are pure, so each case is plain input and expected
 * output.
 */
import { expect, test } from 'vitest'
import type { MapScope } from '../model/model'
import { nextDocZoom } from '../ui/zoom-steps'
import { mapFindMatches, scrollToMapNode, stepMapFind } from './find'
import { MAP_HISTORY_MAX, popMapHistory, pushMapHistory } from './history'
import { scrollKeepingPoint, wheelMapZoom } from './zoom'

test.each([
  [3, '=', 3],
  [0.5, '-', 0.5],
  [1.234, '=', 1.25],
  [1.234, '-', 1.1],
  [1, '+', 1.1],
  [2, '0', 1],
  [1, 'a', null],
])('from %f, the key %s zooms to %s', (zoom, key, next) => expect(nextDocZoom(zoom, key)).toBe(next))

test('the wheel zooms round the pointer, within bounds', () => {
  // Equal turns in opposite directions nearly cancel out, 0.819 × 1.221 being about 1. Huge ones
  // stop at the bounds, 0.5 and 3.
  expect([100, -100, 1e6, -1e6].map(delta => wheelMapZoom(1, delta))).toEqual([0.819, 1.221, 0.5, 3])
  // 150 px from the drawing's start are 300 px at twice the size.
  expect(scrollKeepingPoint(100, 50, 1, 2)).toBe(250)
  // (0 + 50) / 2 − 50 is −25, and a scroll position can't go below 0.
  expect(scrollKeepingPoint(0, 50, 2, 1)).toBe(0)
})

const around = (id: string | null): MapScope => ({ around: id, view: 'map' })

test('goes back past what is gone and what is shown', () => {
  const stack = [around(null), around('a'), around('b'), around('c')]
  const without =
    (...gone: string[]) =>
    (id: string) =>
      !gone.includes(id)
  // 'c' is on top but already shown, so 'b' is the answer and 'c' is dropped from the rest as
  // well.
  expect(popMapHistory(stack, without(), around('c'))).toEqual({ scope: stack[2], rest: stack.slice(0, 2) })
  expect(popMapHistory(stack, without('a', 'b'), around('c'))).toEqual({ scope: stack[0], rest: [] })
  expect(popMapHistory([around(null)], without(), around(null))).toBeNull()
  // One more than fits: '0' falls out at the front and '1' becomes the oldest.
  const long = Array.from({ length: MAP_HISTORY_MAX + 1 }, (_, place) => around(`${place}`))
  const kept = long.reduce<readonly MapScope[]>(pushMapHistory, [])
  expect([kept.length, kept[0]!.around]).toEqual([MAP_HISTORY_MAX, '1'])
})

test('finds sessions by the words of their names, from top to bottom', () => {
  const names: Record<string, string> = {
    a: 'Refund mails',
    b: 'Mails of refunds',
    c: 'Search',
    d: 'refund MAIL',
  }
  const nodes = [
    { id: 'a', x: 20, y: 60, width: 160 },
    { id: 'b', x: 256, y: 30, width: 160 },
    { id: 'c', x: 20, y: 10, width: 160 },
    { id: 'd', x: 20, y: 30, width: 160 },
    { id: 'nameless', x: 0, y: 0, width: 160 },
  ]
  const find = (query: string) => mapFindMatches(nodes, id => names[id], query).join()
  // 'd' and 'b' share y 30, so the smaller x goes first; 'a' lies lower at y 60. The words may
  // stand in any order and case.
  expect(['mail  refund', 'x', ' '].map(find)).toEqual(['d,b,a', '', ''])
  expect([stepMapFind(3, 0, -1), stepMapFind(3, 2, 1), stepMapFind(0, 0, 1)]).toEqual([2, 0, 0])
  // Across, (256 + 80) × 2 − 200 is 472. Down, 30 × 2 − 200 is negative and becomes 0.
  expect(scrollToMapNode(nodes[1]!, 2, { clientWidth: 400, clientHeight: 400 })).toEqual({
    left: 472,
    top: 0,
  })
})
