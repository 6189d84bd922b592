/*
 * Writes one text to a fresh terminal and reads the cursor's column, which is the number of cells
 * the text took. The first table holds for the usual way of counting, the second for the mode in
 * which signs and consonants join their letter.
 */
import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { countEmojiAsWide } from './widths'

test.each([
  ['🙂', 2],
  ['✅', 2],
  ['한', 2],
  ['é', 1],
  ['e\u0301', 1],
  ['✓', 1],
  ['🇩🇪', 2],
  ['𝒳', 1],
  ['❤', 1],
  ['❤️', 2],
  ['⚠️', 2],
  ['x\ufe0f', 1],
  ['1️⃣', 2],
  ['12', 2],
  ['👍🏽', 2],
  ['☝🏽', 2],
  ['🏻🏼', 4],
  ['👩‍💻', 2],
  ['🏳️‍🌈', 2],
  ['👨‍👩‍👧💻', 4],
  ['🇩🇪🇫🇷', 4],
])('%s takes as many cells as agents count for it: %d', async (text, cells) => {
  const terminal = new headless.Terminal({ allowProposedApi: true })
  countEmojiAsWide(terminal)
  await new Promise<void>(resolve => terminal.write(text, resolve))
  expect(terminal.buffer.active.cursorX).toBe(cells)
})

test.each([
  ['का', 1],
  ['ক্তা', 1],
  ['ক্\u200cত', 2],
  // Of the third consonant, only a part is drawn.
  ['स्त्र', 2],
  ['கோப்பை', 3],
  ['น้ำ', 1],
  ['မြန်မာ', 3],
  ['✌🏽', 1],
  ['✓️', 2],
  ['1️⃣', 2],
  ['👩🏽‍💻', 2],
])('While a program counts whole letters, %s takes %d cells', async (text, cells) => {
  const terminal = new headless.Terminal({ allowProposedApi: true })
  countEmojiAsWide(terminal)
  const write = (data: string) => new Promise<void>(resolve => terminal.write(data, resolve))
  await write(`\x1b[?2027h${text}`)
  expect(terminal.buffer.active.cursorX).toBe(cells)
  // Back in the usual way, the vowel sign takes a cell of its own: 1 + 1 = 2, where the mode gives
  // 1.
  await write('\x1b[?2027l\rका')
  expect(terminal.buffer.active.cursorX).toBe(2)
})
