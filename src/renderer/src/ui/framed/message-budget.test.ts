/*
 * Runs message budgets on invented times, so no test has to wait for a clock.
 */
import { expect, test } from 'vitest'
import { MessageBudget } from './message-budget'

test.each([
  ['a thousand messages a second', 1000, 1, 0.1, false],
  ['one more', 1001, 0.9, 0.1, true],
  ['the same over a longer time', 5000, 1.1, 0.1, false],
  ['few that keep the window busy', 30, 10, 9, true],
  ['one that does', 1, 0, 200, false],
])('a page may say %s: %#', (_, messages, everyMs, tookMs, isOver) => {
  const budget = new MessageBudget()
  // One true among the verdicts is enough, as a new span starts again from nothing.
  const verdicts = Array.from({ length: messages }, (_, index) =>
    budget.isOverWith(index * everyMs, tookMs, 0),
  )
  expect(verdicts.includes(true)).toBe(isOver)
})

test('however few its messages are, there is a limit to what they hold', () => {
  const budget = new MessageBudget()
  expect(budget.isOverWith(0, 0, 5_000_000)).toBe(false)
  // Still within the first second, so both add up: 10,000,000 is over the 8,388,608 allowed.
  expect(budget.isOverWith(1, 0, 5_000_000)).toBe(true)
})
