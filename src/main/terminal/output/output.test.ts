import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OutputBatcher } from './output-batcher'
import { OutputHolds } from './output-holds'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function start() {
  const delivered: string[] = []
  const timedOut = vi.fn()
  const holds: OutputHolds = new OutputHolds(timedOut, id => batches.flush(id))
  const batches = new OutputBatcher(
    id => holds.isHeld(id),
    (_id, texts) => delivered.push(texts.join('')),
  )
  return { delivered, timedOut, holds, batches }
}

test('Output goes out in batches: 4 ms after the first chunk, or at once when much has come', () => {
  const { delivered, batches } = start()
  for (const chunk of ['a', 'b', 'c']) {
    batches.enqueue('t', chunk)
    vi.advanceTimersByTime(1)
  }
  expect(delivered).toEqual([])
  vi.advanceTimersByTime(1)
  expect(delivered).toEqual(['abc'])

  batches.enqueue('t', 'd')
  batches.enqueue('t', 'x'.repeat(262_143))
  expect(delivered[1]).toHaveLength(262_144)
  batches.enqueue('t', 'lost')
  batches.drop('t')
  vi.runAllTimers()
  expect(delivered).toHaveLength(2)
})

test('Held output waits for the last release, or 3 s for a view that never confirms', async () => {
  const { delivered, timedOut, holds, batches } = start()
  const first = holds.hold('t')
  const second = holds.hold('t')
  batches.enqueue('t', 'x'.repeat(300_000))
  batches.enqueue('t', 'end')
  batches.enqueue('other', 'free')
  vi.advanceTimersByTime(10)
  holds.release('t', first)
  holds.release('t', first)
  expect(delivered).toEqual(['free'])
  holds.release('t', second)
  expect(delivered[1]).toHaveLength(300_003)
  expect(timedOut).not.toHaveBeenCalled()

  const late = holds.hold('t')
  batches.enqueue('t', 'more')
  vi.advanceTimersByTime(2_999)
  expect(delivered).toHaveLength(2)
  vi.advanceTimersByTime(1)
  expect([timedOut.mock.calls, delivered[2]]).toEqual([[['t']], 'more'])
  holds.release('t', late)
  expect(delivered).toHaveLength(3)
})

test('Of several who wait for a release, one at a time gets its hold', async () => {
  const { holds } = start()
  const order: string[] = []
  const attach = async (name: string) => {
    while (holds.isHeld('t')) await holds.nextRelease('t')
    order.push(name)
    return holds.hold('t')
  }
  const first = await attach('first')
  const second = attach('second')
  const third = attach('third')
  holds.release('t', first)
  const token = await second
  await Promise.resolve()
  expect(order).toEqual(['first', 'second'])
  holds.release('t', token)
  await third
  expect(order).toEqual(['first', 'second', 'third'])
})
