/*
 * Checks with a faked clock how looks at paths are given up and held back. The module's silent
 * paths and its count of slow looks outlive a test, so each test lets its hanging looks answer
 * before it ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runWithLimits } from '../programs/limited-run'
import { inTime } from './in-time'

vi.mock('../programs/limited-run', () => ({ runWithLimits: vi.fn() }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('nobody waits long for a folder that is silent, and it is looked at once', async () => {
  let answer = (_found: string) => {}
  const look = vi.fn(() => new Promise<string>(resolve => (answer = resolve)))
  const overdue = inTime('/gone', look)
  await vi.advanceTimersByTimeAsync(3000)
  expect([await overdue, await inTime('/gone', look)]).toEqual([null, null])
  // The second call got its null from the list of silent paths, without a new look.
  expect(look).toHaveBeenCalledOnce()
  expect(await inTime('/here', async () => 'found')).toBe('found')

  answer('late')
  await vi.advanceTimersByTimeAsync(0)
  expect(await inTime('/gone', async () => 'back')).toBe('back')
  await expect(inTime('/gone', () => Promise.reject(new Error('no access')))).rejects.toThrow('no access')
})

test('while some looks hang, a program looks first, or no thread would be left for other files', async () => {
  const answers: ((found: null) => void)[] = []
  const hanging = ['/gone/1', '/gone/2'].map(path =>
    inTime(path, () => new Promise<null>(resolve => answers.push(resolve))),
  )
  // Past 100 ms both looks count as slow, which reaches the limit of two.
  await vi.advanceTimersByTimeAsync(200)
  const look = vi.fn(async () => 'found')
  for (const [stoppedBy, found] of [
    ['time', null],
    [null, 'found'],
  ] as const) {
    // Only `stoppedBy` decides: 'time' gives null without a look, null lets the look go ahead.
    vi.mocked(runWithLimits).mockResolvedValueOnce({ status: null, stoppedBy, stdout: [], stderr: [] })
    expect(await inTime('/gone/3', look)).toBe(found)
  }
  expect(look).toHaveBeenCalledOnce()

  for (const answer of answers) answer(null)
  await Promise.all(hanging)
  expect(await inTime('/gone/3', look)).toBe('found')
  // With the slow looks answered the count is back at zero, so the last call needed no program.
  expect(runWithLimits).toHaveBeenCalledTimes(2)
})
