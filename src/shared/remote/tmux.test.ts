/*
 * Checks the cutoff at 2.1. Versions without a leading number become NaN, which is never less than
 * it.
 */
import { expect, test } from 'vitest'
import { isTmuxTooOld } from './tmux'

test.each([
  ['tmux 1.8', true],
  ['tmux 2.0', true],
  ['tmux 2.1', false],
  ['tmux 3.3a', false],
  ['tmux 10.0', false],
  ['tmux next-3.6', false],
  ['tmux openbsd-7.6', false],
])('%s is too old: %s', (version, isTooOld) => {
  expect(isTmuxTooOld(version)).toBe(isTooOld)
})
