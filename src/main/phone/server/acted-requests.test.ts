import { expect, test } from 'vitest'
import { ActedRequests } from './acted-requests'

test('for ten minutes, an owner’s request is done once', async () => {
  let now = 0
  let done = 0
  const acted = new ActedRequests(() => now)
  const ask = (owner: string, id: unknown) => acted.once(owner, id, async () => ++done)
  expect(await Promise.all([ask('a', '1'), ask('a', '1'), ask('b', '1'), ask('a', '2')])).toEqual([
    1, 1, 2, 3,
  ])
  now = 600_000
  expect(await ask('a', '1')).toBe(1)
  now = 600_001
  expect(await ask('a', '1')).toBe(4)
  // Without an id, nobody can tell.
  expect([await ask('a', undefined), await ask('a', ''), await ask('a', 7)]).toEqual([5, 6, 7])
})

test('what failed is answered as a failure again', async () => {
  const acted = new ActedRequests()
  let tries = 0
  const fail = () =>
    acted.once('a', '1', async () => {
      tries++
      throw new Error('half done')
    })
  await expect(fail()).rejects.toThrow('half done')
  await expect(fail()).rejects.toThrow('half done')
  expect(tries).toBe(1)
})
