import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hangingLooks, inTime } from './in-time'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('nobody waits long for a folder that is silent, and it is looked at once', async () => {
  let answer = (_found: string) => {}
  const look = vi.fn(() => new Promise<string>(resolve => (answer = resolve)))
  const overdue = inTime('/gone', look)
  await vi.advanceTimersByTimeAsync(3000)
  expect([await overdue, await inTime('/gone', look)]).toEqual([null, null])
  expect(look).toHaveBeenCalledOnce()
  expect(hangingLooks()).toBe(1)
  expect(await inTime('/here', async () => 'found')).toBe('found')

  answer('late')
  await vi.advanceTimersByTimeAsync(0)
  expect(await inTime('/gone', async () => 'back')).toBe('back')
  await expect(inTime('/gone', () => Promise.reject(new Error('no access')))).rejects.toThrow('no access')
})
