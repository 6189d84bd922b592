/*
 * Checks how schemes are read, cleaned, allowed and found in running text. The tables pair an
 * input with the outcome expected of it.
 */
import { expect, test } from 'vitest'
import { buildLinkSchemeRegex, isLinkAllowed, normalizeLinkScheme, sanitizeLinkSchemes } from './link-schemes'

// The 33 letters are one more than the limit. Only ":" or "://" is cut from the end, so
// "obsidian:/" keeps characters that no scheme may hold.
test.each([
  ['Obsidian://', { scheme: 'obsidian' }],
  [' things: ', { scheme: 'things' }],
  ['', { error: 'Enter a scheme, e.g. obsidian' }],
  ['://', { error: 'Enter a scheme, e.g. obsidian' }],
  ['obsidian:/', { error: 'Use letters, digits, "+", "." or "-" (e.g. obsidian)' }],
  ['a'.repeat(33), { error: 'Use letters, digits, "+", "." or "-" (e.g. obsidian)' }],
  ['javascript:', { error: '"javascript:" links can\'t be opened from the terminal' }],
  ['https', { error: '"https:" links are always allowed' }],
  ['zotero', { error: '"zotero:" is already in the list' }],
])('the scheme %j is read as %j', (input, reading) => {
  expect(normalizeLinkScheme(input, ['zotero'])).toEqual(reading)
})

test('what a settings file holds widens nothing', () => {
  const stored = ['Obsidian', 7, 'javascript', 'https', 'obsidian:', null, 'x-devonthink-item']
  // The second obsidian goes because an entry is checked against those kept before it.
  expect(sanitizeLinkSchemes(stored)).toEqual(['obsidian', 'x-devonthink-item'])
  expect(sanitizeLinkSchemes(undefined)).toEqual([])
})

test.each([
  ['HTTPS://example.com', true],
  ['obsidian://open?path=a', true],
  ['vscode://file/a', true],
  ['javascript:alert(1)', false],
  ['java\nscript:alert(1)', false],
  ['zotero://select', false],
  ['example.com', false],
])('%j opens: %j', (url, opens) => {
  // The list names "javascript", which still opens nothing. The URL parser drops line breaks, so
  // "java\nscript:" has that same protocol.
  expect(isLinkAllowed(url, ['obsidian', 'javascript'])).toBe(opens)
})

test.each([
  ['See obsidian://open?path=a%20b.', 'obsidian://open?path=a%20b'],
  ['(x+y://do/it)', 'x+y://do/it'],
  ['my-obsidian://open', undefined],
  ['obsidian:// alone', undefined],
  ['https://example.com', undefined],
])('in %j the link is %j', (text, link) => {
  expect(buildLinkSchemeRegex(['obsidian', 'x+y'])?.exec(text)?.[0]).toBe(link)
})
