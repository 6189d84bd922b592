/*
 * Pins the borders where the words for a size change, where a long file is cut, and where a page
 * is drawn rather than shown as text.
 */
import { expect, test } from 'vitest'
import { formatSize, isDocument, stretchOf, stretchStart } from './file-words'

test.each([
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1024 * 1024 - 1, '1024.0 KB'],
  [1024 * 1024, '1.0 MB'],
])('%d bytes', (bytes, words) => {
  expect(formatSize(bytes)).toBe(words)
})

test.each([
  [12_345, 10_001, true, true],
  [undefined, 1, false, true],
  [99_999, 20_001, true, false],
  [20_000, 15_001, true, true],
])('line %s of a long file', (line, start, hasEarlier, hasLater) => {
  const lines = Array.from({ length: 20_100 }, (_, index) => `${index + 1}`)
  const stretch = stretchOf(lines, stretchStart(line, lines.length))
  expect(stretch).toMatchObject({ start, hasEarlier, hasLater })
  expect(stretch.text.startsWith(`${start}\n`)).toBe(true)
})

test('pages are drawn, unless a line of them is wanted', () => {
  expect([isDocument('a/b.HTM', undefined), isDocument('a.html', 3), isDocument('a.md', undefined)]).toEqual([
    true,
    false,
    false,
  ])
})
