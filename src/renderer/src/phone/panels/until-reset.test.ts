/*
 * Checks the words for the time left until a reset.
 */
import { expect, test } from 'vitest'
import { untilReset } from './until-reset'

const NOW = Date.parse('2026-03-01T12:00:00Z')

// Minutes are rounded first: 59m 30s counts as 60, hence 'in 1h 0m'.
test.each([
  [90, 'in 2m'],
  [29, 'in 0m'],
  [59 * 60 + 30, 'in 1h 0m'],
  [3 * 3600 + 7 * 60, 'in 3h 7m'],
  [53 * 3600, 'in 2d 5h'],
  [0, 'resetting'],
])('%d seconds before', (seconds, words) => {
  expect(untilReset(new Date(NOW + seconds * 1000).toISOString(), NOW)).toBe(words)
})

test('no time at all', () => {
  expect([untilReset(null), untilReset('soon')]).toEqual([null, null])
})
