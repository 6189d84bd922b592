/*
 * Covers sizes below, within and above the limits, fractions, and values that are no finite
 * numbers and so get the default.
 */
import { expect, test } from 'vitest'
import { clampPtySize } from './pty-size'

test.each([
  [0, 0, 2, 1],
  [-5, -5, 2, 1],
  [10.9, 10.9, 10, 10],
  [5000, 5000, 1000, 500],
  ['80', undefined, 80, 30],
  [Number.NaN, Number.POSITIVE_INFINITY, 80, 30],
])('A terminal of %j by %j is made %i by %i', (cols, rows, expectedCols, expectedRows) => {
  expect(clampPtySize(cols, rows)).toEqual({ cols: expectedCols, rows: expectedRows })
})
