/*
 * Checks that the storage's methods and plain properties reach the same items, and that the
 * callback gets all of them after a change.
 */
import { expect, test } from 'vitest'
import { createStorage } from './storage'

test('keeps what a page writes, in whichever way it does', () => {
  let kept: Record<string, string> = {}
  const storage = createStorage({ first: '1' }, all => {
    kept = all
  })
  storage.setItem('second', '2')
  // A number is kept as text, so 3 comes back as '3'.
  storage.third = 3
  expect(kept).toEqual({ first: '1', second: '2', third: '3' })
  expect([storage.first, storage.getItem('third'), storage.none, storage.length]).toEqual([
    '1',
    '3',
    undefined,
    3,
  ])
  expect([Object.keys(storage), 'third' in storage, 'none' in storage]).toEqual([
    ['first', 'second', 'third'],
    true,
    false,
  ])
  delete storage.first
  storage.removeItem('second')
  expect(kept).toEqual({ third: '3' })
  storage.clear()
  expect(kept).toEqual({})
})
