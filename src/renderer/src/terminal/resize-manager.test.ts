/*
 * Drives a resize manager against a fake terminal under a mocked clock and checks which sizes
 * reach it, and when. Each case gets its own manager and a list that records the applied sizes as
 * text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TerminalResizeManager } from './resize-manager'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** Without an idle callback of the browser, a timer stands in. */
function managed({ lines = 1000, visible = true } = {}) {
  const applied: string[] = []
  const manager = new TerminalResizeManager({
    isVisible: () => visible,
    bufferLength: () => lines,
    // Stays 80x30 whatever is applied, so only a width of 80 counts as unchanged.
    currentSize: () => ({ cols: 80, rows: 30 }),
    apply: (cols, rows) => applied.push(`${cols}x${rows}`),
  })
  return { manager, applied }
}

test('ten widths in a row are applied once, a pause after the last', () => {
  const { manager, applied } = managed()
  for (let cols = 81; cols <= 90; cols++) {
    manager.resize(cols, 30, false)
    // One millisecond short of the delay: each further width restarts the timer just before it
    // fires.
    vi.advanceTimersByTime(99)
  }
  expect(applied).toEqual([])
  vi.advanceTimersByTime(1)
  expect(applied).toEqual(['90x30'])
})

test('what costs little or cannot wait is applied at once', () => {
  const short = managed({ lines: 150 })
  short.manager.resize(100, 30, false)
  expect(short.applied).toEqual(['100x30'])

  const { manager, applied } = managed()
  manager.resize(80, 40, false)
  manager.resize(100, 40, false)
  // While a width waits, a height joins it.
  manager.resize(80, 41, false)
  // Clears the pending timer, so 80x41 is dropped and nothing follows 90x42.
  manager.resize(90, 42, true)
  vi.advanceTimersByTime(1000)
  expect(applied).toEqual(['80x40', '90x42'])
})

test('flushing applies what waits for its pause, but not what waits for an idle page', () => {
  const shown = managed()
  shown.manager.resize(100, 30, false)
  shown.manager.flush()
  expect(shown.applied).toEqual(['100x30'])

  const hidden = managed({ visible: false })
  hidden.manager.resize(100, 30, false)
  // Cancels the idle request without applying its size.
  hidden.manager.flush()
  vi.advanceTimersByTime(1000)
  expect(hidden.applied).toEqual([])
  hidden.manager.resize(100, 30, false)
  // Joins the request already pending, which reads the latest size only when it runs.
  hidden.manager.resize(110, 30, false)
  vi.advanceTimersByTime(1000)
  expect(hidden.applied).toEqual(['110x30'])
  hidden.manager.resize(120, 30, false)
  hidden.manager.dispose()
  vi.advanceTimersByTime(1000)
  expect(hidden.applied).toHaveLength(1)
})
