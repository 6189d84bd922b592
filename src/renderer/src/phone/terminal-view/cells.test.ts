/*
 * Writes text with escape sequences into a headless terminal and checks what the cell functions
 * make of its buffer. The colours, looks and folded lines are thus tested on real cells, not on
 * made-up ones. The screen is 20 columns by 6 rows, small enough to wrap and fill within a short
 * string.
 */
import { Terminal } from '@xterm/headless'
import { expect, test } from 'vitest'
import { cellStyle, foldRows, gridRow, historyRowCount, paletteColor } from './cells'

const THEME = { background: '#0f0f12', foreground: '#e0e0e0', cursor: '#ffffff' }
const COLS = 20

async function show(text: string) {
  const terminal = new Terminal({ cols: COLS, rows: 6, allowProposedApi: true })
  // The terminal parses what is written later, so the buffer is read only after its callback.
  await new Promise<void>(resolve => terminal.write(text, resolve))
  return terminal.buffer.active
}

async function fold(text: string, { hidesCursor = true, first = 0 } = {}) {
  const buffer = await show(text)
  // The cursor's row is counted from the top of the screen, but rows are fetched from the start of
  // the buffer, hence baseY.
  const cursor = hidesCursor ? null : { row: buffer.baseY + buffer.cursorY, column: buffer.cursorX }
  return foldRows(row => buffer.getLine(row), { first, count: 6, cols: COLS, theme: THEME, cursor })
}

const words = (lines: Awaited<ReturnType<typeof fold>>) =>
  lines.map(({ runs }) => runs.map(({ text }) => text).join(''))

// 196 is 180 places into the cube: 180 / 36 gives level 5 for red and nothing for the others.
// Greys start at 8 and go up by 10, so 255 is 238, or ee. The theme here has no red, so colour 1
// is the fallback.
test.each([
  [16, '#000000'],
  [196, '#ff0000'],
  [231, '#ffffff'],
  [232, '#080808'],
  [255, '#eeeeee'],
  [1, '#cc0000'],
])('colour %d', (index, color) => {
  expect(paletteColor(index, THEME)).toBe(color)
})

// Bold lifts colour 1 to 9, while an RGB colour keeps its value. Invisible wins over faint.
test.each([
  ['plain', '', {}],
  ['bold colours are bright', '\x1b[1;31m', { color: '#ef2929', fontWeight: 'bold' }],
  ['others stay', '\x1b[1;38;2;1;2;3m', { color: '#010203', fontWeight: 'bold' }],
  ['inverse', '\x1b[7m', { color: '#0f0f12', background: '#e0e0e0' }],
  ['invisible', '\x1b[2;8;31m', { color: 'transparent' }],
  [
    'faint',
    '\x1b[2;3;4m',
    {
      color: 'color-mix(in srgb, #e0e0e0 55%, transparent)',
      fontStyle: 'italic',
      textDecoration: 'underline',
    },
  ],
])('%s', async (_, sequence, look) => {
  const cell = (await show(`${sequence}x`)).getLine(0)!.getCell(0)!
  expect(cellStyle(cell, THEME)).toEqual(look)
})

// The second half of a wide letter has width 0 and is skipped, or each would bring an extra blank.
test('wide characters come once, and blanks inside a row stay', async () => {
  const row = (await show('한글  <b>')).getLine(0)!
  expect(gridRow(row, COLS, THEME)).toEqual([{ text: '한글  <b>', look: {} }])
})

// The box has 13 blanks before its right side and loses it; the single blank in "text │" is too
// few. Side by side, the upright at column 8 stands in all six rows, the fewest that part a
// screen. In the table one stands at column 0 as well, so nothing is parted.
test.each([
  ['what the terminal wrapped is one line', 'a'.repeat(45), ['a'.repeat(45)]],
  ['a blank where it wrapped stays', `${'a'.repeat(19)} b`, [`${'a'.repeat(19)} b`]],
  ['a wide letter that did not fit leaves none', `${'a'.repeat(19)}漢`, [`${'a'.repeat(19)}漢`]],
  ['a box loses its right side', `│ text${' '.repeat(13)}│\r\nend`, ['│ text', 'end']],
  ['a border right after text stays', 'text │', ['text │']],
  ['blank rows at the end go', 'a\r\n\r\nb\r\n\r\n', ['a', '', 'b']],
  [
    'what stands side by side comes one below the other',
    [
      'one     │ +long line',
      '        │  goes on',
      '        │',
      '> ask   │ end',
      '        │',
      'foot    │',
    ].join('\r\n'),
    ['one', '', '', '> ask', '', 'foot', '─'.repeat(COLS), ' +long line', '  goes on', '', ' end'],
  ],
  ['a table stays as it is', Array(6).fill('│ a │ b │').join('\r\n'), Array(6).fill('│ a │ b │')],
])('%s', async (_, text, lines) => {
  expect(words(await fold(text))).toEqual(lines)
})

// Blanks don't count towards the 8 characters a rule needs, so the dashed row passes. One letter
// is enough to make it text.
test('rules are told from text', async () => {
  const lines = await fold(`${'─'.repeat(8)}\r\n${'─'.repeat(7)}\r\n${'─ '.repeat(8)}\r\n─ a ─────────`)
  expect(lines.map(({ isRule }) => isRule)).toEqual([true, false, true, false])
})

// After "$ ls" the cursor is at column 4, and two steps back put it on the "l", which gets a run
// of its own. An empty line at the end stays when the cursor is in it, drawn as one blank.
test('the cursor stands on its cell, also where nothing is written', async () => {
  const [line] = await fold('$ ls\x1b[2D', { hidesCursor: false })
  expect(line!.runs.map(({ text }) => text)).toEqual(['$ ', 'l', 's'])
  expect(line!.runs[line!.cursor!]!.look).toMatchObject({ background: '#ffffff', color: '#0f0f12' })
  const lines = await fold('a\r\n\r\n', { hidesCursor: false })
  expect(words(lines)).toEqual(['a', '', ' '])
})

// 20 rows in 400 px are 20 px each. A room of 600 leaves 200 px, so 10 rows; 419 leaves 19, not
// even one.
test.each([
  [600, 100, 10],
  [419, 100, 0],
  [600, 3, 3],
])('in a room of %d with %d rows above, %d fit', (room, available, count) => {
  expect(historyRowCount(room, 400, 20, 1, available)).toBe(count)
})
