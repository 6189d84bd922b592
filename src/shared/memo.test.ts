import { expect, test } from 'vitest'
import { deleteMemoPage, shortenUrl, splitMemoLinks, turnMemoPage } from './memo'

test('pages turn around both ends and leave one when they are deleted', () => {
  expect([turnMemoPage(2, 1, 3), turnMemoPage(0, -1, 3), turnMemoPage(0, 1, 1)]).toEqual([0, 2, 0])
  expect(deleteMemoPage(['a', 'b', 'c'], 2)).toEqual({ pages: ['a', 'b'], index: 1 })
  expect(deleteMemoPage(['a', 'b', 'c'], 0)).toEqual({ pages: ['b', 'c'], index: 0 })
  expect(deleteMemoPage(['a'], 0)).toEqual({ pages: [''], index: 0 })
})

test.each([
  ['see https://x.y/a). Then', 'see |[https://x.y/a]|). Then'],
  ['(https://x.y/a_(b))', '(|[https://x.y/a_(b)]|)'],
  ['[https://x.y/a]."', '[|[https://x.y/a]|]."'],
  ['https:// http://x.y!?', 'https:// |[http://x.y]|!?'],
  ['https://[ and <https://x.y>', 'https://[ and <|[https://x.y]|>'],
])('the links in %j', (text, expected) => {
  const pieces = splitMemoLinks(text)
  expect(pieces.map(piece => (typeof piece === 'string' ? piece : `[${piece.url}]`)).join('|')).toBe(expected)
})

test.each([
  ['https://www.example.com/', 'example.com'],
  ['https://example.com:8080/a/b/?c=d#e', 'example.com:8080/a/b?c=d#e'],
  ['https://docs.example.com/payments/guides/idempotent-refunds', 'docs.example.com/…/idempotent-refunds'],
  [`https://example.com/search?q=${'a'.repeat(40)}`, 'example.com/search'],
  [`https://example.com/a/${'b'.repeat(40)}`, `example.com/…/${'b'.repeat(25)}…`],
])('%j is short', (url, expected) => {
  expect(shortenUrl(url)).toBe(expected)
})
