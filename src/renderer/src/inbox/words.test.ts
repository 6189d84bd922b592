/*
 * Checks the inbox wording at its edges: ages either side of a minute, the last count shown in
 * full, and addresses that lose parts, stay whole or are cut.
 */
import { expect, test } from 'vitest'
import { badgeText, formatInboxAge, shortLink } from './words'

test.each([
  [-5000, 'just now'],
  [59_999, 'just now'],
  [60_000, '1m'],
  [90 * 60_000, '1h'],
  [47 * 3_600_000, '1d'],
])('a request %d ms old says %s', (age, words) => expect(formatInboxAge(1e12 - age, 1e12)).toBe(words))

test('large numbers fit on the bell', () => expect([99, 100].map(badgeText)).toEqual(['99', '99+']))

// In the last row `a.example/` takes 10 characters, so 37 more and the ellipsis make 48.
test.each([
  ['http://localhost:5173/', 'localhost:5173'],
  ['https://bank.example/login?token=1#x', 'bank.example/login'],
  ['vscode://file/a/b.ts', 'vscode://file/a/b.ts'],
  ['no address', 'no address'],
  [`https://a.example/${'x'.repeat(60)}`, `a.example/${'x'.repeat(37)}…`],
])('%s is shown as %s', (url, text) => expect(shortLink(url)).toBe(text))
