import { expect, test } from 'vitest'
import { contentSize } from './content-size'
import { MessageBudget, MOST_CONTENT } from './message-budget'

test.each([
  ['a thousand messages a second', 1000, 1, 0.1, false],
  ['one more', 1001, 0.9, 0.1, true],
  ['the same over a longer time', 5000, 1.1, 0.1, false],
  ['few that keep the window busy', 30, 10, 9, true],
  ['one that does', 1, 0, 200, false],
])('a page may say %s: %#', (_, messages, everyMs, tookMs, isOver) => {
  const budget = new MessageBudget()
  const verdicts = Array.from({ length: messages }, (_, index) =>
    budget.isOverWith(index * everyMs, tookMs, 0),
  )
  expect(verdicts.includes(true)).toBe(isOver)
})

test.each([
  ['binary data', { data: new Map([['rows', new Uint16Array(4_500_000)]]) }],
  ['text', [['x'.repeat(9_000_000)]]],
  ['numbers', Array(1_100_000).fill(1)],
  ['nothing, over and over', new Array(4_000_000_000)],
])('however few its messages are, there is a limit to how much they hold of %s', (_, message) => {
  const size = contentSize(message, MOST_CONTENT)
  expect(size).toBeGreaterThan(MOST_CONTENT)
  expect(size).toBeLessThan(2 * MOST_CONTENT)
  expect(new MessageBudget().isOverWith(0, 0, size)).toBe(true)
})

test('a message may lie in itself, and deeper than calls go', () => {
  const message: Record<string, unknown> = { text: 'four' }
  message['itself'] = message
  expect(contentSize(message, MOST_CONTENT)).toBeLessThan(50)
  let deep: unknown = 1
  for (let depth = 0; depth < 100_000; depth++) deep = [deep]
  expect(contentSize(deep, MOST_CONTENT)).toBe(800_008)
})
