import { expect, test } from 'vitest'
import { cleanLine, cutText } from './clean-line'

test('a cut leaves no half of a character', () => {
  expect([2, 3, 4, 5].map(max => cutText('ab😀c', max))).toEqual(['ab', 'ab', 'ab😀', 'ab😀c'])
  expect(cleanLine(' a \n b😀', 4)).toBe('a b')
})
