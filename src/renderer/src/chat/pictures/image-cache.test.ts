/*
 * Tests the limits of ImageCache with small numbers, and that loadChatImage retries after failures
 * and shares running requests. The last two tests use the module's one cache, hence their
 * different session ids.
 */
import { expect, test, vi } from 'vitest'
import { ImageCache, loadChatImage } from './image-cache'

test('the oldest pictures give way to newer ones, by number and by size', () => {
  const cache = new ImageCache(3, 100)
  const held = () => ['a', 'b', 'c', 'd', 'e'].filter(key => cache.get(key) !== null)
  for (const key of ['a', 'b', 'c', 'd']) cache.add(key, 'x'.repeat(10))
  expect(held()).toEqual(['b', 'c', 'd'])
  // 30 + 85 is 115: "b" and "c" go, and 95 is left.
  cache.add('e', 'x'.repeat(85))
  expect(held()).toEqual(['d', 'e'])
  // Replacing 85 characters by one leaves 11, so 80 more fit.
  cache.add('e', 'x')
  cache.add('a', 'x'.repeat(80))
  expect(held()).toEqual(['a', 'd', 'e'])
  // Too large by itself, it drives out everything and then goes too.
  cache.add('b', 'x'.repeat(101))
  expect(held()).toEqual([])
})

test('a picture that could not be read is asked for again', async () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const answers = [Promise.reject(new Error('gone')), Promise.resolve(null), Promise.resolve('data:,')]
  const transport = { getImage: () => answers.shift()! }
  const load = () => loadChatImage(transport, 'a', 'ref')
  // The fourth call must come from the cache, for no answer is left.
  expect([await load(), await load(), await load(), await load()]).toEqual([null, null, 'data:,', 'data:,'])
})

test('a picture that is on its way is asked for once', async () => {
  const getImage = vi.fn(async () => 'data:,b')
  const load = () => loadChatImage({ getImage }, 'b', 'ref')
  expect(await Promise.all([load(), load()])).toEqual(['data:,b', 'data:,b'])
  expect(getImage).toHaveBeenCalledOnce()
})
