/*
 * Checks that a merge leaves a secret whole, on a page of its own, and still marked hidden.
 */
import { expect, test } from 'vitest'
import { mergeWithMacs } from './merge'

const SECRET = 'token [REDACTED]'

// In the second case the secret replaces 'a', so ' b' written here gets its own page before it.
test.each([
  ['changed on the Mac', ['a', SECRET], ['a b', SECRET], ['a', `new ${SECRET}`], ['a b', `new ${SECRET}`]],
  ['come to where somebody writes here', ['a', 'c'], ['a b', 'c'], [SECRET, 'c'], [' b', SECRET, 'c']],
  ['come while a page was deleted here', ['a', 'b', 'c'], ['a', 'c'], ['a', 'b', SECRET], ['a', SECRET]],
])('a secret stays whole on a page of its own: %s', (_, base, mine, macs, expected) => {
  const hidden = macs.map(page => page.includes(SECRET))
  const merged = mergeWithMacs({ base, mine }, { pages: macs, hidden })
  expect(merged.pages).toEqual(expected)
  expect(merged.hidden).toEqual(expected.map(page => page.includes(SECRET)))
})
