/*
 * Checks rowMenuPlace against worked numbers, first in an area 700 high and then in one of 178,
 * where the menu has to cover its row.
 */
import { expect, test } from 'vitest'
import { rowMenuPlace } from './menu-place'

const AREA = { top: 100, bottom: 800 }

test.each([
  ['below its row', 200, 300, { top: 240, maxHeight: 480 }],
  ['above a low row', 700, 300, { top: 404, maxHeight: 480 }],
  ['cut where neither side has room', 400, 600, { top: 440, maxHeight: 352 }],
])('%s', (_, rowTop, height, place) => {
  expect(rowMenuPlace(AREA, rowTop, height)).toEqual(place)
})

// Below the row 390 - 312 - 8 = 70 is left and above it 56, both under the least of 200, so the
// menu hangs from 382 upwards.
test.each([
  ['whole', 260, { top: 122, maxHeight: 260 }],
  ['as high as the window', 420, { top: 8, maxHeight: 374 }],
])('over its row on a phone that is held sideways, %s', (_, height, place) => {
  expect(rowMenuPlace({ top: 212, bottom: 390 }, 272, height)).toEqual(place)
})
