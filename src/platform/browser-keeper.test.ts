/*
 * Runs the keeper against fake browsers on a fake clock. Each start puts a function into `ends`
 * that settles that browser's `ended`, while `heard` collects the keeper's events in order. One
 * browser already runs when a test begins.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Browser } from './browser'
import { BrowserKeeper, MOST_FAILURES, SOUND_AFTER_MS } from './browser-keeper'

/** Ends each browser that was started. */
let ends: ((status?: number) => void)[]
let keeper: BrowserKeeper
let heard: string[]
let start: () => Promise<Browser>

beforeEach(async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  ends = []
  heard = []
  start = async () => {
    let end = (_status?: number) => {}
    const ended = new Promise<number | null>(resolve => {
      // Without a status it ends with 1, a failure; 0 would count as quit by the person.
      end = (status = 1) => resolve(status)
    })
    ends.push(end)
    return { ended, stop: async () => end() } as Browser
  }
  // Looks `start` up at each call, so a test can replace it later.
  keeper = new BrowserKeeper(() => start(), true)
  for (const event of ['lost', 'back', 'given-up', 'quit'] as const) keeper.on(event, () => heard.push(event))
  await keeper.get()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const end = async () => {
  ends.at(-1)!()
  // Moves no time, but lets the pending promise callbacks run.
  await vi.advanceTimersByTimeAsync(0)
}

test('another browser follows one that ended, until too many ended in a row', async () => {
  for (let time = 0; time < 10; time++) {
    await vi.advanceTimersByTimeAsync(SOUND_AFTER_MS + 1)
    await end()
  }
  expect(heard).toEqual(Array(10).fill(['lost', 'back']).flat())

  heard.length = 0
  // The last sound end left the count at 1, so these three make it 2, 3 and 4; 4 exceeds the limit
  // of 3.
  for (let time = 0; time < MOST_FAILURES; time++) await end()
  expect(heard.slice(-2)).toEqual(['lost', 'given-up'])
  expect(keeper.hasGivenUp).toBe(true)

  // Somebody needs a window after all.
  const [one, same] = await Promise.all([keeper.get(), keeper.get()])
  expect(one).toBe(same)
  expect(keeper.hasGivenUp).toBe(false)
  // Giving up set the count back to 0, so this end is a first failure again.
  await end()
  expect(heard.slice(-2)).toEqual(['lost', 'back'])
})

test('a browser that does not start is tried again', async () => {
  const works = start
  start = async () => {
    // Only the first try fails; the one after the pause of a second works.
    start = works
    throw new Error('no memory')
  }
  await end()
  expect(heard).toEqual(['lost'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(heard).toEqual(['lost', 'back'])
})

test('a browser that the person has quit comes back when a window is needed', async () => {
  ends[0]!(0)
  await vi.advanceTimersByTimeAsync(SOUND_AFTER_MS)
  expect(heard).toEqual(['quit'])
  expect(ends).toHaveLength(1)
  await keeper.get()
  expect(ends).toHaveLength(2)
})

test('what we end ourselves stays ended', async () => {
  // The keeper marks itself as closing before the browser ends, so that end is not told as a loss.
  await keeper.stop()
  await expect(keeper.get()).rejects.toThrow('has ended')
  expect(heard).toEqual([])
  expect(ends).toHaveLength(1)
})
