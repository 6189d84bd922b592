import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { macTime, noteMacClock } from './mac-clock'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

/** An answer of a Mac whose clock is so far ahead, after so long on the line each way. */
function answer(ahead: number, there: number, back: number): void {
  const askedAt = Date.now()
  const shown = askedAt + there + ahead
  vi.setSystemTime(askedAt + there + back)
  noteMacClock(shown, askedAt)
}

test('the Mac’s clock is known from the quickest answer, and never taken for later than it is', () => {
  const known = () => macTime(Date.now())! - Date.now()
  answer(5000, 20, 30)
  expect(known()).toBe(4970)
  // Held back on its way, it would make everything look older.
  answer(5000, 10, 4000)
  expect(known()).toBe(4970)
  // One of the clocks was set since.
  vi.setSystemTime(Date.now() + 60_000)
  answer(-90_000, 100, 100)
  expect(known()).toBe(-90_100)
})
