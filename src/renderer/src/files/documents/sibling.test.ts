/*
 * Checks which links docPreviewSibling follows from a document in `/docs`; the row of 1020 letters
 * makes 1025 characters, one over the limit of 1024.
 */
import { expect, test } from 'vitest'
import { docPreviewSibling } from './sibling'

test.each([
  ['sub/page.html', '/docs/sub/page.html'],
  ['More.HTM', '/docs/More.HTM'],
  ['../x.html', null],
  ['/etc/x.html', null],
  ['.hidden/x.html', null],
  ['a//b.html', null],
  ['a\\b.html', null],
  ['notes.pdf', null],
  [`${'a'.repeat(1020)}.html`, null],
  [42, null],
])('from a document, %s leads to %s', (relative, path) => {
  expect(docPreviewSibling('/docs/index.html', relative)).toBe(path)
})
