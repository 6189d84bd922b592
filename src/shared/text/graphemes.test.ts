import { expect, test } from 'vitest'
import { splitMiddleName } from './graphemes'

test.each([
  ['twenty characters ok', 12, 'twenty cha', 'racters ok'],
  ['a name of exactly thirty chars', 12, 'a name of exactly ', 'thirty chars'],
  ['sixsix', 10, 'six', 'six'],
  ['whole', 0, 'whole', ''],
  ['x', 12, 'x', ''],
  // Built of several code points each, and still one character to a person.
  ['👩‍💻👩‍💻🇰🇷🇰🇷', 12, '👩‍💻👩‍💻', '🇰🇷🇰🇷'],
])('splits "%s" with a tail of %i', (name, maxTail, head, tail) => {
  expect(splitMiddleName(name, maxTail)).toMatchObject({ head, tail })
})
