/*
 * Checks link titles with the keys of both platforms, for a line number, a browser page, a dot
 * only in the folder, and a capitalised extension.
 */
import { expect, test } from 'vitest'
import { chatOpenTitle } from './open-title'

test.each([
  ['src/app.py:12', true, 'Open src/app.py:12 — ⌘click: default app'],
  ['report.htm', false, 'Open report.htm — Ctrl+click: browser · Alt+click: side by side'],
  ['a.b/Makefile', false, 'Open a.b/Makefile — Ctrl+click: default app'],
  ['report.PDF', true, 'Open report.PDF'],
])('%s', (target, onMac, title) => expect(chatOpenTitle(target, onMac)).toBe(title))
