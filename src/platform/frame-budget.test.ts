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
    budget.gone(String(index - kept))
    return budget.isOverWith(String(index), index * everyMs)
  })
  expect(verdicts.includes(true)).toBe(isOver)
})
