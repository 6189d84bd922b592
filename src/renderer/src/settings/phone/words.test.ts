/*
 * Checks that minutes are rounded up and stop at zero, and that another day's moment shows its
 * date.
 */
import { expect, test } from 'vitest'
import { minutesLeft, sinceText } from './words'

// 61 seconds are 1.02 minutes, so 2; -1 second is past the end, so 0 and not a negative count.
test.each([
  [61, 2],
  [60, 1],
  [30, 1],
  [-1, 0],
])('with %i seconds left, a code has %i minutes', (seconds, minutes) => {
  const now = Date.now()
  expect(minutesLeft(new Date(now + seconds * 1000).toISOString(), now)).toBe(minutes)
})

test('a moment of another day comes with its date', () => {
  const noon = new Date(2026, 2, 12, 12)
  const evening = new Date(2026, 2, 11, 18, 40)
  // Its pattern allows no digits besides 9 and 05, so a date in the text would fail.
  const morning = new Date(2026, 2, 12, 9, 5)
  expect(sinceText(morning.toISOString(), noon)).toMatch(/^\D*0?9\D05\D*$/)
  expect(sinceText(evening.toISOString(), noon)).toMatch(/11.*40/)
})
