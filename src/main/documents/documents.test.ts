/*
 * Checks the parsing that previews rest on, without a disk: finding the character set, the place
 * for the script and the title in the first bytes of a page, and turning an encoded address into a
 * path beside a document.
 */
import { expect, test } from 'vitest'
import { documentPath } from './document-files'
import { bridgeOffset, documentCharset, documentTitle } from './document-head'

/**
 * One character becomes one byte, so the strings below can spell out byte order marks.
 */
const latin1 = (text: string) => Buffer.from(text, 'latin1')

// Names come out in lower case, and UTF-16 gives null, whether declared or marked by its first
// bytes. The 1024 spaces push the last declaration out of the part that is searched, which leaves
// utf-8.
test.each([
  ['<p>', 'utf-8'],
  ['<meta charset="Shift_JIS">', 'shift_jis'],
  ['<META http-equiv=a content="text/html; charset = euc-kr">', 'euc-kr'],
  ['<meta charset=utf-16le>', null],
  ['\xff\xfe<\0', null],
  ['\xfe\xff\0<', null],
  [`${' '.repeat(1024)}<meta charset=euc-kr>`, 'utf-8'],
])('the character set of %j is %s', (head, charset) => {
  expect(documentCharset(latin1(head))).toBe(charset)
})

test.each([
  ['|<p>'],
  ['\xef\xbb\xbf<!DOCTYPE html>\n<!-- a > b -->  |<html>'],
  ['<?xml version="1.0"?>|<html><!-- -->'],
  ['<!doctype html>|<!-- never closed <script>'],
  ['|<!doctype html'],
  ['\xef\xbb\xbf|'],
])('a script goes to the mark in %j', marked => {
  // In latin1 the place of the mark is also the byte offset: after the three bytes of a byte order
  // mark it is 3.
  expect(bridgeOffset(latin1(marked.replace('|', '')))).toBe(marked.indexOf('|'))
})

test('reads a title as people do', () => {
  const title = (head: string) => documentTitle(Buffer.from(head))
  // Entities are decoded once only: &amp;lt; becomes &lt; and not a bare bracket.
  expect(title('<TITLE lang=en>\n A &amp;lt; B&#39;s\tplan </title>')).toBe("A &lt; B's plan")
  expect([title('<title> </title>'), title('<p>')]).toEqual([null, null])
})

test.each([
  ['a.html', 'a.html'],
  ['.hidden.html', '.hidden.html'],
  ['img/a%20b.png', 'img/a b.png'],
  ['other.htm', 'other.htm'],
  ['.git/a.png', null],
  ['..%2fa.png', null],
  ['a/../b.png', null],
  ['/a.png', null],
  ['a//b.png', null],
  ['a%5Cb.png', null],
  ['a.png%00.html', null],
  ['notes.md', null],
  ['constructor', null],
  ['%zz', null],
  ['', null],
])('beside a document, %s leads to %s', (encoded, path) => {
  // The second argument is the document that is open. The hidden file passes as that document
  // itself.
  expect(documentPath(encoded, encoded.startsWith('.hidden') ? '.hidden.html' : 'a.html')).toBe(path)
})
