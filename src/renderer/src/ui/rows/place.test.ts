/*
 * Checks on three rows of unequal height where a dragged row lands, and that moving an item leaves
 * the others in order.
 */
import { expect, test } from 'vitest'
import { placeAt, withMoved } from './place'

/** Rows of 20, 100 and 20 from the top. */
const SPANS = [
  { top: 0, height: 20 },
  { top: 20, height: 100 },
  { top: 120, height: 20 },
]

// The middles lie at 10, 70 and 130. From index 0, a top of 49 puts the bottom edge at 69, and 51
// at 71.
test.each([
  ['stays until its edge passes the middle of the next', 0, 49, 0],
  ['passes a tall row at its middle', 0, 51, 1],
  ['goes to the end', 0, 120, 2],
  ['a tall row passes a small one at its middle', 1, 31, 2],
  ['and comes back the same way', 1, 9, 0],
  ['up past both', 2, 0, 0],
])('%s', (_, index, top, place) => {
  expect(placeAt(SPANS, index, top)).toBe(place)
})

test('moves one item and keeps the order of the others', () => {
  expect(withMoved(['a', 'b', 'c', 'd'], 0, 2)).toEqual(['b', 'c', 'a', 'd'])
  expect(withMoved(['a', 'b', 'c', 'd'], 3, 1)).toEqual(['a', 'd', 'b', 'c'])
})
