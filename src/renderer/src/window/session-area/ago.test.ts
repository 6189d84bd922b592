/*
 * Pins the clamp at zero, the rounding and the switch to minutes.
 */
import { expect, test } from 'vitest'
import { ago } from './ago'

test.each([
  [-400, '0s'],
  [89_400, '89s'],
  [90_000, '2 min'],
  [600_000, '10 min'],
])('%i ms are %s', (ms, text) => {
  expect(ago(ms)).toBe(text)
})
