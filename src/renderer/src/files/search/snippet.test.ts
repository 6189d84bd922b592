/*
 * Checks where a line is cut around its first match, and that matches beyond the cut are dropped.
 */
import { expect, test } from 'vitest'
import { truncateAroundMatch } from './snippet'

const line = (length: number, ...blanks: number[]) =>
  Array.from({ length }, (_, at) => (blanks.includes(at) ? ' ' : 'x')).join('')

// With blanks at 85 and 225, the cut loses its leading blank and keeps 139 characters; 150 becomes
// 150 - 86 + 3 = 67.
test.each([
  ['ends at blanks', line(300, 85, 225), { start: 150, end: 155 }, 3 + 139 + 3, { start: 67, end: 72 }],
  ['ends without any', line(300), { start: 150, end: 155 }, 3 + 165 + 3, { start: 83, end: 88 }],
  ['keeps a short line', `   ${line(20)}`, { start: 5, end: 7 }, 20, { start: 2, end: 4 }],
])('a snippet %s', (_, text, match, length, shown) => {
  const snippet = truncateAroundMatch(text, [match, { start: 290, end: 299 }])
  expect(snippet.text).toHaveLength(length)
  expect(snippet.matches).toEqual([shown])
})
