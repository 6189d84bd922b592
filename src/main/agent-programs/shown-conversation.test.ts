/*
 * Checks which screen texts count as a message: blanks don't matter, a beginning or an end counts
 * only with "…" at its cut, and equal texts match.
 */
import { expect, test } from 'vitest'
import { isMessageShown } from './shown-conversation'

test.each([
  ['mend\nit  all', 'mend it all', true],
  ['mend it', 'mend it all', false],
  ['mend it all', 'mend it', false],
  ['mend…', 'mend it all', true],
  ['tend…', 'mend it all', false],
  ['…it\nall ', 'mend it all', true],
  ['…it', 'mend it all', false],
  ['… and so on …', '… and so on …', true],
  ['go on…', 'go on…', true],
  ['', 'mend it', false],
])('%j on the screen is %j: %s', (shown, message, isShown) => {
  expect(isMessageShown(shown, message)).toBe(isShown)
})
