/*
 * Checks how page tabs hold their place among session tabs when tabs are dragged and when sessions
 * later come and go. `dropped` moves an entry, splits the row and joins it again, at once and with
 * other sessions.
 */
import { expect, test } from 'vitest'
import { moveInTabRow, splitTabRow, stepTabRow, type TabRowEntry, tabRow } from './tab-row'

/** Rows as text: small letters are sessions, capitals are pages. */
const row = (text: string) =>
  [...text].map((id): TabRowEntry => ({ kind: id === id.toLowerCase() ? 'session' : 'page', id }))
const text = (entries: readonly TabRowEntry[]) => entries.map(({ id }) => id).join('')

/** The row after a drag, as the person then sees it, and with the given session tabs later on. */
function dropped(from: string, id: string, toIndex: number, free: string) {
  const { sessionIds, pages } = splitTabRow(moveInTabRow(row(from), id, toIndex), [...free])
  return { now: text(tabRow(sessionIds, pages)), later: (ids: string) => text(tabRow([...ids], pages)) }
}

test('a page tab keeps its place beside the session tab that it was dropped after', () => {
  const { now, later } = dropped('abcP', 'P', 1, '')
  // P is stored as after a, before b, index 1. The later rows use these in turn: a is there, then
  // only b, then neither, so the number counts.
  expect(now).toBe('aPbc')
  expect(later('xabc')).toBe('xaPbc')
  expect(later('xbc')).toBe('xPbc')
  expect(later('xyz')).toBe('xPyz')
  expect(later('')).toBe('P')
  expect(dropped('abP', 'P', 0, '').later('xab')).toBe('Pxab')
})

test('dragged session tabs leave page tabs beside their neighbours', () => {
  expect(dropped('aPbc', 'c', 0, '').now).toBe('caPb')
  expect(dropped('aPbc', 'a', 3, '').later('xbca')).toBe('Pxbca')
})

test('page tabs that were never placed stay at the end while nothing follows them', () => {
  expect(dropped('abPQ', 'a', 1, 'PQ').later('bax')).toBe('baxPQ')
  // The row becomes aPQb. Since b now follows P and Q, both lose their free place and get slots
  // after a, so the new x lands behind them.
  expect(dropped('abPQ', 'b', 3, 'PQ').later('abx')).toBe('aPQbx')
})

test('steps through the whole row, unless there is nothing else in it', () => {
  expect(stepTabRow(row('aPb'), 'a', 1)).toEqual({ kind: 'page', id: 'P' })
  expect(stepTabRow(row('aPb'), 'a', -1)?.id).toBe('b')
  expect(stepTabRow(row('a'), 'a', 1)).toBeNull()
})

test('moves an entry within the row, and no further than its ends', () => {
  expect(text(moveInTabRow(row('abC'), 'a', 9))).toBe('bCa')
  const same = row('ab')
  // The very same array comes back, not a copy.
  expect(moveInTabRow(same, 'gone', 0)).toBe(same)
})
