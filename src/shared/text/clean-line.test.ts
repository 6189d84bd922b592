/*
 * Checks that invisible names become empty and that cuts keep surrogate pairs whole.
 */
import { expect, test } from 'vitest'
import { cleanLine, cutText, trimName } from './clean-line'

test.each([
  ['\u200b\u200e \u2060\ufeff', ''],
  ['\u202e\u00ad\u3164\u2800', ''],
  [' a\u200bb ', 'a\u200bb'],
  // Both end with a character that can't be seen alone.
  [' ❤\ufe0f', '❤\ufe0f'],
  [
    '🏴\u{e0067}\u{e0062}\u{e0065}\u{e006e}\u{e0067}\u{e007f}',
    '🏴\u{e0067}\u{e0062}\u{e0065}\u{e006e}\u{e0067}\u{e007f}',
  ],
])('the name %j is %j', (typed, name) => expect(trimName(typed)).toBe(name))

test('a cut leaves no half of a character', () => {
  expect([2, 3, 4, 5].map(max => cutText('ab😀c', max))).toEqual(['ab', 'ab', 'ab😀', 'ab😀c'])
  // The cleaned text has five code units, so a cut at four would split the emoji; its first half
  // goes too.
  expect(cleanLine(' a \n b😀', 4)).toBe('a b')
})
