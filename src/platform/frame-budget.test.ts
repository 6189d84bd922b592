/*
 * Feeds made-up times to the budget, so that a day of frames passes at once.
 */
import { expect, test } from 'vitest'
import { FrameBudget } from './frame-budget'

test.each([
  ['500 frames at once', 500, 1, Number.POSITIVE_INFINITY, false],
  ['one more, however slowly', 501, 1000, Number.POSITIVE_INFINITY, true],
  ['a new frame for each key, all day', 100_000, 121, 1, false],
  ['more than 500 within a minute', 501, 119, 1, true],
])('a page may have %s: %#', (_, frames, everyMs, kept, isOver) => {
  const budget = new FrameBudget()
  const verdicts = Array.from({ length: frames }, (_, index) => {
    // With `kept` 1, the previous frame goes before the next comes; with infinity, no name matches
    // and all stay.
    budget.gone(String(index - kept))
    // The 501st frame comes after 500 steps: at 119 ms that is 59,500 ms, within the minute; at
    // 121 ms it is 60,500.
    const now = index * everyMs
    // Empty at first, and then with its page.
    return [
      budget.isOverWith(String(index), now),
      budget.isOverWithPage(now),
      budget.isOverWithPage(now),
    ].includes(true)
  })
  expect(verdicts.includes(true)).toBe(isOver)
})

test('a frame may get a new page with each key, but not a thousand within a minute', () => {
  for (const everyMs of [61, 59]) {
    const budget = new FrameBudget()
    const verdicts = Array.from({ length: 1100 }, (_, index) => budget.isOverWithPage(index * everyMs))
    expect(verdicts.includes(true)).toBe(everyMs === 59)
  }
})
