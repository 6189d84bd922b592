/*
 * Runs repeatUntilAnswered on fake time against a Mac that stays silent or refuses, and checks how
 * many attempts are made and when they end. The stubbed `document` and `window` serve the pause
 * between attempts, which listens for the page's return.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NoAnswer, PhoneApiError } from './client'
import { repeatUntilAnswered } from './repeating'

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false }))
  vi.stubGlobal('window', new EventTarget())
})
afterEach(() => void vi.useRealTimers())

const outcome = (asked: Promise<unknown>) => asked.catch(error => error.constructor)

/** Asks a Mac that answers nothing, for ten seconds. Each attempt lasts until it is ended. */
function askInVain(isGivenUp?: () => boolean) {
  const attempts: { begun: number; ended?: number }[] = []
  const ask = (signal: AbortSignal) => {
    const attempt: (typeof attempts)[number] = { begun: Date.now() }
    attempts.push(attempt)
    // Settles only through its signal, so an attempt that nobody aborts would hang.
    return new Promise((_, reject) =>
      signal.addEventListener('abort', () => {
        attempt.ended = Date.now()
        reject(signal.reason)
      }),
    )
  }
  const until = Date.now() + 10_000
  return { attempts, until, result: outcome(repeatUntilAnswered(ask, until, 4000, isGivenUp)) }
}

test('no attempt begins or goes on after its time', async () => {
  const { attempts, until, result } = askInVain()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await result).toBe(NoAnswer)
  // They last from 0 to 4000, 4250 to 8250 and 8750 to 10,000 ms. A fourth would begin at 11,000,
  // past `until`.
  expect(attempts).toHaveLength(3)
  for (const { begun, ended } of attempts) {
    expect(begun).toBeLessThan(until)
    expect(ended).toBeLessThanOrEqual(until + 250)
  }
})

test('a phone that slept asks for nothing that it wanted before', async () => {
  const { attempts, result } = askInVain()
  await vi.advanceTimersByTimeAsync(1000)
  // While it sleeps, its timers stand still.
  vi.setSystemTime(Date.now() + 600_000)
  // One look of the interval is enough: the clock is past `until`, so the attempt is aborted and
  // no pause follows.
  await vi.advanceTimersByTimeAsync(250)
  expect([await result, attempts.length]).toEqual([NoAnswer, 1])
})

test('what the person has given up is asked for no more', async () => {
  let isGivenUp = false
  const { attempts, result } = askInVain(() => isGivenUp)
  await vi.advanceTimersByTimeAsync(1000)
  isGivenUp = true
  // The look at 1250 ms ends the attempt; the pause of 250 still runs, and then no other begins.
  await vi.advanceTimersByTimeAsync(1000)
  expect([await result, attempts.length]).toEqual([NoAnswer, 1])
  expect(attempts[0]!.ended).toBeLessThanOrEqual(attempts[0]!.begun + 1250)
})

test('what the Mac refuses isn’t asked for again', async () => {
  const ask = vi.fn(async () => Promise.reject(new PhoneApiError(403, 'view_only', 'No.')))
  // There is no time limit here, so the refusal alone ends it.
  expect(await outcome(repeatUntilAnswered(ask, Infinity))).toBe(PhoneApiError)
  expect(ask).toHaveBeenCalledOnce()
})
