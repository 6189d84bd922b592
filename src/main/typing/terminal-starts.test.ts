import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { InFront } from './in-front'
import { TerminalStarts } from './terminal-starts'

const HOUR = 3_600_000

test('a lid that is closed while an agent starts takes none of its time', async () => {
  const clock = Date.now
  let slept = 0
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + slept)
  let looks = 0
  const starts = new TerminalStarts({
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
        if (++looks === 3) slept = 8 * HOUR
        return { agent: looks > 5 ? 'claude' : null, isShell: false } as InFront
      },
    } as never,
    pace: 0.05,
  })
  expect(await starts.waitForStartup('session', { startsAgent: true })).toBe('ready')
})
