/*
 * Checks which edges of a pane border on others for one to four panes, and from which area width
 * their headers count as wide.
 */
import { expect, test } from 'vitest'
import { paneInsets, splitHeadersWide } from './geometry'

/** The edges that a pane shares with others: a letter for each. */
const innerEdges = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    Object.entries(paneInsets(count, index))
      .filter(([, inset]) => inset !== '0px')
      .map(([edge]) => edge[0])
      .join(''),
  )

test('panes share the area in halves, and the third of three has a row for itself', () => {
  expect(innerEdges(1)).toEqual([''])
  expect(innerEdges(2)).toEqual(['r', 'l'])
  // Letters follow the key order top, bottom, left, right, hence 'br' and not 'rb'.
  expect(innerEdges(3)).toEqual(['br', 'bl', 't'])
  expect(innerEdges(4)).toEqual(['br', 'bl', 'tr', 'tl'])
})

// The divider takes one pixel: (1281 - 1) / 2 is exactly 640, while 1280 leaves 639.5.
test.each([
  [1280, 2, false],
  [1281, 2, true],
  [1280, 3, false],
  [640, 1, true],
  [0, 1, false],
])('in %i px, the headers of %i panes are wide: %s', (width, count, wide) => {
  expect(splitHeadersWide(width, count)).toBe(wide)
})
