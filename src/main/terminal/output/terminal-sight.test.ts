/*
 * Checks when `TerminalSight` lets output come later to a page: the page must have reported what
 * it shows, the terminal must not be among that, and the text must hold no question.
 */
import { expect, test } from 'vitest'
import { TerminalSight } from './terminal-sight'

test('output can rest only in pages that have said that they do not show its terminal', () => {
  const sight = new TerminalSight()
  sight.set(1, ['a'])
  sight.set(2, [])
  // Page 3 has never reported. Unknown is not the same as unseen, so it may never be made to wait.
  const pagesWithRest = (id: string) => [1, 2, 3].filter(sight.canRest(id, ['text']))
  expect(pagesWithRest('a')).toEqual([2])
  expect(pagesWithRest('b')).toEqual([1, 2])
  // A forgotten page is unknown again, rather than one that shows nothing.
  sight.forget(1)
  expect(pagesWithRest('b')).toEqual([2])
})

test.each([
  ['where the cursor is', '\x1b[6n', true],
  ['what terminal it is', '\x1b[c', true],
  ['what terminal it is, in detail', '\x1b[>0c', true],
  ['a mode', '\x1b[?2026$p', true],
  ['the size in pixels', '\x1b[14t', true],
  ['the background', '\x1b]11;?\x07', true],
  ['a colour of the palette', '\x1b]4;7;?\x1b\\', true],
  ['an attribute', '\x1bP$qm\x1b\\', true],
  ['a title, which is no question', '\x1b]0;Why?\x07', false],
  ['a spinner', '\x1b[?25l\x1b[2A\r\x1b[J\x1b[38;2;1;2;3m✻ Thinking…\x1b[39m\x1b[u\x1b[22;0t', false],
])('a program that asks for %s waits for the answer', (_what, text, isQuestion) => {
  const sight = new TerminalSight()
  // The page shows nothing, so the text alone decides.
  sight.set(1, [])
  // It may come in two pieces.
  expect(sight.canRest('a', [text.slice(0, 2), text.slice(2)])(1)).toBe(!isQuestion)
})
