/*
 * Checks when a pulled sheet closes, by distance or by speed.
 */
import { expect, test } from 'vitest'
import { pullSpeed, sheetPullCloses } from './pull'

// The low sheet is 200 px high, and 0.35 of that is 70 px, so 70 is just enough there.
test.each([
  ['a slow pull', 30, 0.1, 400, false],
  ['far enough', 120, 0, 400, true],
  ['far enough for a low sheet', 70, 0, 200, true],
  ['a flick', 30, 0.6, 400, true],
  ['a flick that hardly moved', 20, 2, 400, false],
  ['upwards', -30, 1, 400, false],
])('%s', (_, distance, speed, height, closes) => {
  expect(sheetPullCloses(distance, speed, height)).toBe(closes)
})

test('only the last moments count for the speed, and a finger that rested has none', () => {
  const samples = [
    { y: 0, at: 0 },
    { y: 10, at: 900 },
    { y: 60, at: 1000 },
  ]
  // From 900 to 1000 ms the finger went 50 px, so 0.5; lifted 101 ms after the last sample, it
  // counts as resting.
  expect(pullSpeed(samples)).toBe(0.5)
  expect(pullSpeed(samples, 1101)).toBe(0)
  expect(pullSpeed([{ y: 5, at: 5 }])).toBe(0)
})
