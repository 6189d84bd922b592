/*
 * Checks how long a starting agent is waited for, with a faked terminal. The fake counts the looks
 * at it, and that count decides when the agent appears. Waits run in real time, cut to a twentieth
 * by the pace.
 */
import { EventEmitter } from 'node:events'
import { afterEach, expect, test, vi } from 'vitest'
import type { InFront } from './in-front'
import { TerminalStarts } from './terminal-starts'

const HOUR = 3_600_000

/** Its agent is in front from the sixth look on. */
function startsOf({ restartedAt = 0, onLook = (_look: number) => {} } = {}) {
  let looks = 0
  return new TerminalStarts({
    terminals: { events: new EventEmitter(), hasTerminal: () => true },
    mirror: {
      inputBox: () => ({ top: 0, bottom: 0 }) as never,
      inputLine: () => ({ before: '', after: '' }) as never,
      hasExited: () => false,
      showsBusy: () => false,
      showsAwaitingInput: () => false,
    },
    restsSince: () => 0,
    inFront: {
      read: async () => {
        onLook(++looks)
        return { agent: looks > 5 ? 'claude' : null, isShell: false } as InFront
      },
    } as never,
    restartedAt: () => restartedAt,
    pace: 0.05,
  })
}

afterEach(() => vi.restoreAllMocks())

test('a lid that is closed while an agent starts takes none of its time', async () => {
  // Taken before the spy is set, which would otherwise call itself without end.
  const clock = Date.now
  let slept = 0
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + slept)
  const starts = startsOf({
    onLook: look => {
      // The gap exceeds 5 seconds, so the deadline, 3 seconds at this pace, moves on by the same 8
      // hours. Otherwise the answer would be 'slow'.
      if (look === 3) slept = 8 * HOUR
    },
  })
  expect(await starts.waitForStartup('session', { startsAgent: true })).toBe('ready')
})

test('an agent is waited for after its machine has begun anew, and not where it has long been gone', async () => {
  expect(await startsOf({ restartedAt: Date.now() }).readerOnceStarted('session', true)).toMatchObject({
    agent: 'claude',
  })
  // An hour is past the 15 seconds an agent gets, so the first look is returned.
  expect(await startsOf({ restartedAt: Date.now() - HOUR }).readerOnceStarted('session', true)).toMatchObject(
    {
      agent: null,
    },
  )
})
