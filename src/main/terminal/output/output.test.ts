/*
 * Drives `OutputBatcher` and `OutputHolds` by a fake clock, so that each time limit can be met to
 * the millisecond. Both hand their texts to a callback in pieces, which the tests join to compare
 * what arrived and in how many deliveries.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OutputBatcher } from './output-batcher'
import { OutputHolds } from './output-holds'

// The fake clock also moves `Date.now`, by which the batcher measures how long a flood has lasted.
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('Output goes out in batches: 4 ms after the first chunk, or at once when much has come', () => {
  const delivered: string[] = []
  const batches = new OutputBatcher((_id, texts) => delivered.push(texts.join('')))
  for (const chunk of ['a', 'b', 'c']) {
    batches.enqueue('t', chunk)
    vi.advanceTimersByTime(1)
  }
  expect(delivered).toEqual([])
  vi.advanceTimersByTime(1)
  expect(delivered).toEqual(['abc'])

  batches.enqueue('t', 'd')
  // With the waiting 'd' this makes 1 + 1,048,575 = 1,048,576 characters, just enough to be
  // delivered within `enqueue`, without any timer.
  batches.enqueue('t', 'x'.repeat(1_048_575))
  expect(delivered[1]).toHaveLength(1_048_576)
  batches.enqueue('t', 'lost')
  batches.drop('t')
  vi.runAllTimers()
  expect(delivered).toHaveLength(2)
})

test('A flood is gathered until it ends, 60 ms at most, and goes out without the lines that nobody could see', () => {
  const delivered: { text: string; printed: number }[] = []
  const batches = new OutputBatcher((_id, texts, printed) =>
    delivered.push({ text: texts.join(''), printed }),
  )
  let line = 0
  const flood = (ms: number) => {
    // Prints 1000 numbered lines in each millisecond. Every look of the batcher, 4 ms apart, thus
    // finds well over 16 * 1024 new characters and takes it for a flood.
    for (let end = line + ms * 1000; line < end; ) {
      batches.enqueue('t', Array.from({ length: 1000 }, () => `${++line}\r\n`).join(''))
      vi.advanceTimersByTime(1)
    }
  }
  // The looks at 4, 8 and so on up to 56 ms all put the delivery off; the one at 60 ms no longer
  // may.
  flood(59)
  expect(delivered).toEqual([])
  flood(6)
  expect(delivered).toHaveLength(1)
  const { text, printed } = delivered[0]!
  const lines = text.trimEnd().split('\r\n').map(Number)
  expect([lines[0], printed > 3 * text.length]).toEqual([1, true])
  // The last 10,000 lines must have come without a gap: if the last is n, they run from n - 9999
  // to n.
  const last = lines.slice(-10_000)
  expect(last).toEqual(Array.from(last, (_, index) => lines.at(-1)! - 9999 + index))

  batches.enqueue('t', '^C')
  vi.advanceTimersByTime(8)
  expect(delivered.slice(1).map(({ text }) => text.slice(-4))).toEqual(['\r\n^C'])
})

test('Held output waits for the last release, or 3 s for a view that never confirms', () => {
  const delivered: string[] = []
  const timedOut = vi.fn()
  const holds = new OutputHolds(timedOut, (_id, texts) => delivered.push(texts.join('')))
  const first = holds.hold('t')
  const second = holds.hold('t')
  holds.pass('t', ['one', ' two'])
  holds.pass('t', [' three'])
  holds.pass('other', ['free'])
  holds.release('t', first)
  // A token counts once. The repeated release finds it gone and must not end the second hold in
  // its place.
  holds.release('t', first)
  expect(delivered).toEqual(['free'])
  holds.release('t', second)
  holds.pass('t', ['four'])
  expect(delivered).toEqual(['free', 'one two three', 'four'])
  expect(timedOut).not.toHaveBeenCalled()

  const late = holds.hold('t')
  holds.pass('t', ['more'])
  vi.advanceTimersByTime(2_999)
  expect(delivered).toHaveLength(3)
  vi.advanceTimersByTime(1)
  expect([timedOut.mock.calls, delivered[3]]).toEqual([[['t']], 'more'])
  // The time-out has already released this token, so a late confirmation delivers nothing again.
  holds.release('t', late)
  expect(delivered).toHaveLength(4)
})

test('Of several who wait for a release, one at a time gets its hold', async () => {
  const holds = new OutputHolds(
    () => {},
    () => {},
  )
  const order: string[] = []
  const attach = async (name: string) => {
    // A release wakes all who wait, hence a loop: the second takes the hold at once, and the third
    // finds it held and waits anew.
    while (holds.isHeld('t')) await holds.nextRelease('t')
    order.push(name)
    return holds.hold('t')
  }
  const first = await attach('first')
  const second = attach('second')
  const third = attach('third')
  holds.release('t', first)
  const token = await second
  // Gives the third a turn too, so that it would show up in `order` if it had wrongly gone on.
  await Promise.resolve()
  expect(order).toEqual(['first', 'second'])
  holds.release('t', token)
  await third
  expect(order).toEqual(['first', 'second', 'third'])
})
