/*
 * Checks that dragging a handle changes the size by twice the travel, leaves alone an axis that
 * the handle doesn't move, and stops at the bounds.
 */
import { expect, test } from 'vitest'
import { draggedSize } from './resizing'

test.each([
  ['the right edge', [1, 0], { x: 50, y: 9 }, { width: 700, height: 400 }],
  ['the upper left corner', [-1, -1], { x: -10, y: 20 }, { width: 620, height: 360 }],
  ['far out', [1, 1], { x: 900, y: 900 }, { width: 936, height: 736 }],
  ['far in', [1, 1], { x: -900, y: -900 }, { width: 420, height: 240 }],
] as const)('a preview follows %s', (_, direction, travel, size) => {
  // Less the margin of 64, this leaves 936 by 736 at most.
  const viewport = { width: 1000, height: 800 }
  expect(draggedSize({ width: 600, height: 400 }, direction, travel, viewport)).toEqual(size)
})
