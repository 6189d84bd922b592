/*
 * Checks the peek helpers without a real window or clock. The two pure ones, `samePeeks` and
 * `shellTailLines`, and the wording of the last activity are called directly, while `pollPeeks`
 * runs on fake timers against a stubbed `window.api`. Timers and stubbed globals are put back
 * after each test, so nothing leaks into the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionPeek } from '../../../../shared/session-peek'
import { lastActivityWords } from './last-activity'
import { BOARD_PEEK_INTERVAL_MS, pollPeeks, samePeeks } from './peeks'
import { shellTailLines } from './shell-tail'

const peek = (sessionId: string, lastLine = ''): SessionPeek => ({
  sessionId,
  state: 'idle',
  awaitingInput: false,
  lastLine,
  lastLineIsRecap: false,
  lastOutputAt: 1,
})

test('answers say the same in any order', () => {
  const held = new Map([peek('a'), peek('b')].map(each => [each.sessionId, each]))
  expect(samePeeks(held, [peek('b'), peek('a')])).toBe(true)
  expect(samePeeks(held, [peek('a'), peek('b', 'more')])).toBe(false)
  expect(samePeeks(held, [peek('a')])).toBe(false)
})

// At 59 seconds the words are still "just now", at 60 they turn to minutes. Zero counts as never
// printed, just like undefined.
test.each([
  [0, ''],
  [undefined, ''],
  [1_000_000 - 59_000, 'just now'],
  [1_000_000 - 60_000, '1m ago'],
])('the last output at %s was %s', (at, words) => expect(lastActivityWords(at, 1_000_000)).toBe(words))

test('the end of a shell’s output leaves out the empty lines after it', () => {
  const lines = Array.from({ length: 100 }, (_, line) => (line < 97 ? `line ${line + 1}` : '  '))
  const tail = shellTailLines(lines)
  expect([tail.length, tail[0], tail.at(-1)]).toEqual([40, 'line 58', 'line 97'])
  expect(shellTailLines(['', ' '])).toEqual([])
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('sessions are looked at one question at a time, and an answer after the end counts no more', async () => {
  const answers: ((peeks: SessionPeek[]) => void)[] = []
  const ask = vi.fn(() => new Promise<SessionPeek[]>(resolve => answers.push(resolve)))
  vi.stubGlobal('window', { api: { peekSessions: ask } })
  const heard = vi.fn()
  const end = pollPeeks(['a'], heard)
  // The first question is still open, so the ticks in this time return early and ask nothing.
  await vi.advanceTimersByTimeAsync(3 * BOARD_PEEK_INTERVAL_MS)
  expect(ask).toHaveBeenCalledTimes(1)
  answers[0]!([peek('a')])
  await vi.advanceTimersByTimeAsync(BOARD_PEEK_INTERVAL_MS)
  expect(ask).toHaveBeenCalledTimes(2)
  // Ended while the second question is open: its late answer must not reach `heard`.
  end()
  answers[1]!([])
  await vi.advanceTimersByTimeAsync(BOARD_PEEK_INTERVAL_MS)
  expect(heard.mock.calls).toEqual([[[peek('a')]]])
  expect(ask).toHaveBeenCalledTimes(2)
})
