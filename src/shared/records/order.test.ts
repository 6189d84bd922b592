/*
 * Checks two ways to reorder: named records first, or some ids rearranged within their own places.
 */
import { expect, test } from 'vitest'
import { arrangedWithin, inGivenOrder } from './order'

// The repeated "d" keeps its first place, and "x" matches no record.
test.each([
  ['some named', ['c', 'a'], 'cabd'],
  ['none named', [], 'abcd'],
  ['an unknown and a repeated id', ['x', 'd', 'b', 'd'], 'dbac'],
])('%s', (_, ids, order) => {
  const items = [...'abcd'].map(id => ({ id }))
  expect(
    inGivenOrder(items, ids)
      .map(item => item.id)
      .join(''),
  ).toBe(order)
})

// With "ecxa", "x" is dropped and places 0, 2 and 4 receive e, c and a.
test.each([
  ['abcde', 'db', 'adcbe'],
  ['abcde', 'ecxa', 'ebcda'],
  ['abc', '', 'abc'],
])('in %s, those arranged as %s share their places', (all, arranged, order) => {
  expect(arrangedWithin([...all], [...arranged]).join('')).toBe(order)
})
