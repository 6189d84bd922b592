/*
 * Checks that readStoredIds keeps only strings and answers an empty list for an object, broken
 * text or null.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { readStoredIds } from './local-storage'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['["a","b"]', ['a', 'b']],
  ['["a",1,null]', ['a']],
  ['{"a":1}', []],
  ['not JSON', []],
  [null, []],
])('reads ids from %s', (text, ids) => {
  vi.stubGlobal('localStorage', { getItem: () => text })
  expect(readStoredIds('key')).toEqual(ids)
})
