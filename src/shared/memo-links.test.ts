/*
 * Checks that links are cut out of a memo without the punctuation around them, and that an address
 * is shortened to 40 characters at most.
 */
import { expect, test } from 'vitest'
import { shortenUrl, splitMemoLinks } from './memo-links'

test.each([
  ['see https://x.y/a). Then', 'see |[https://x.y/a]|). Then'],
  ['(https://x.y/a_(b))', '(|[https://x.y/a_(b)]|)'],
  ['[https://x.y/a]."', '[|[https://x.y/a]|]."'],
  ['https:// http://x.y!?', 'https:// |[http://x.y]|!?'],
  ['https://[ and <https://x.y>', 'https://[ and <|[https://x.y]|>'],
])('the links in %j', (text, expected) => {
  // Links appear in square brackets and "|" stands between pieces, so one string shows both where
  // the text was cut and what became a link.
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
