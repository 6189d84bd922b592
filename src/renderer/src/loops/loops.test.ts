/*
 * Checks the width steps of the page layout and the texts and numbers made from a loop's times.
 */
import { expect, test } from 'vitest'
import { computeLoopLayout } from './page-layout'
import { formatClock, formatDuration, formatRelativeTime, intervalStats } from './projects/times'

const S = 1000
const M = 60 * S
const H = 60 * M

// The limits 540 and 720 belong to the wider layout, and 0 stands for a page not measured yet.
test.each([
  [0, 'wide', 280],
  [539, 'collapsed', 0],
  [540, 'compact', 200],
  [719, 'compact', 200],
  [720, 'wide', 280],
])('a page of %i px has a %s list', (width, mode, listWidth) => {
  expect(computeLoopLayout(width)).toEqual({ mode, listWidth })
})

test.each([
  [-5, '0s', 'just now'],
  [9.9 * S, '9s', 'just now'],
  [42 * S, '42s', '42s ago'],
  [M - 1, '59s', '59s ago'],
  [M, '1m 0s', '1m ago'],
  [12 * M + 5 * S, '12m 5s', '12m ago'],
  [H, '1h 0m', '1h ago'],
  [3 * H + 7.9 * M, '3h 7m', '3h ago'],
  [25 * H, '1d 1h', '1d ago'],
])('%i ms are %s, or %s', (ms, duration, ago) => {
  // A fixed now keeps the relative times independent of the clock.
  const now = 1e12
  expect(formatDuration(ms)).toBe(duration)
  expect(formatRelativeTime(now - ms, now)).toBe(ago)
})

test('the rounds of a loop are measured from one to the next', () => {
  // Built from local parts, so the clock text holds in every time zone.
  const start = new Date(2026, 2, 7, 9, 5, 7).getTime()
  // Gaps of 0, 90 and 270 seconds make intervals of 90 and 180, on average 135.
  const rounds = [0, 90 * S, 270 * S].map((gap, index) => ({ index: index + 1, at: start + gap }))
  expect(formatClock(start)).toBe('09:05:07')
  expect(intervalStats(rounds)).toEqual({ average: 135 * S, min: 90 * S, max: 180 * S })
  expect(intervalStats(rounds.slice(0, 1))).toBeNull()
})
