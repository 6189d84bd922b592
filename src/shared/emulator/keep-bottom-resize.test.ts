/*
 * Checks where history, cursor and text end up when a real terminal of 30 rows is resized through
 * the helper. The table covers the normal screen, shrinking and growing; the last test covers the
 * cases that fall back to a plain resize. Each terminal has taken in its text before the size
 * changes.
 */
import headless from '@xterm/headless'
import { expect, test, vi } from 'vitest'
import { screenRowText } from './emulator'
import { resizeKeepingBottom } from './keep-bottom-resize'

async function emulator(text: string, cols = 20, rows = 30) {
  const terminal = new headless.Terminal({ cols, rows, scrollback: 100, allowProposedApi: true })
  await new Promise<void>(resolve => terminal.write(text, resolve))
  const screen = () => Array.from({ length: terminal.rows }, (_, row) => screenRowText(terminal, row))
  return { terminal, screen }
}

/** Rows named after their number, and the cursor on row 10. */
const filled = (last: number) =>
  `${Array.from({ length: last + 1 }, (_, row) => `row ${row}`).join('\r\n')}\x1b[11;1H`
/**
 * Leaves exactly 8 "old" lines above a blank screen of 30 rows, with the cursor at the top, so
 * that a growing screen has lines to take back.
 */
const history = `${'old\r\n'.repeat(8)}${'\r\n'.repeat(29)}\x1b[H`

interface Case {
  what: string
  text: string
  rows: number
  history: number
  cursor: number
  first: string
  last: string
}

// In "a filled screen", 2 blank rows still count as filled, so the cursor waits on row 29, 19
// below its own. Growing by 3 takes back 3 of the 8 history lines and moves it to 32, and 32 - 19
// gives 13.
test.each<Case>([
  {
    what: 'text on the last row',
    text: filled(29),
    rows: 20,
    history: 10,
    cursor: 0,
    first: 'row 10',
    last: 'row 29',
  },
  { what: 'three blank rows', text: filled(26), rows: 20, history: 8, cursor: 2, first: 'row 8', last: '' },
  {
    what: 'no text below the cursor',
    text: `${filled(29)}\x1b[J`,
    rows: 20,
    history: 0,
    cursor: 10,
    first: 'row 0',
    last: '',
  },
  {
    what: 'a scroll region',
    text: `${filled(29)}\x1b[2;9r\x1b[11;1H`,
    rows: 20,
    history: 0,
    cursor: 10,
    first: 'row 0',
    last: 'row 19',
  },
  {
    what: 'a filled screen',
    text: `${history}${filled(27)}`,
    rows: 33,
    history: 5,
    cursor: 13,
    first: 'old',
    last: '',
  },
  {
    what: 'room at the bottom',
    text: `${history}${filled(26)}`,
    rows: 33,
    history: 8,
    cursor: 10,
    first: 'row 0',
    last: '',
  },
])('To $rows rows with $what', async ({ text, rows, history: lines, cursor, first, last }) => {
  const { terminal, screen } = await emulator(text)
  resizeKeepingBottom(terminal, 20, rows)
  const { baseY, cursorY } = terminal.buffer.active
  expect([baseY, cursorY, screen()[0], screen().at(-1)]).toEqual([lines, cursor, first, last])
})

test('The cursor may stay where it is: other columns, a program with its own screen, unknown internals', async () => {
  const { terminal, screen } = await emulator(filled(29))
  resizeKeepingBottom(terminal, 30, 30)
  expect([terminal.cols, terminal.buffer.active.cursorY, screen()[0]]).toEqual([30, 10, 'row 0'])

  // Here a plain resize drops the rows below the cursor, so row 19 ends up last.
  const alternate = await emulator(`\x1b[?1049h${filled(29)}`)
  resizeKeepingBottom(alternate.terminal, 20, 20)
  expect(alternate.screen().at(-1)).toBe('row 19')

  // This object has no core to reach into, so only the call itself can be checked.
  const resize = vi.fn()
  resizeKeepingBottom({ cols: 20, rows: 30, buffer: terminal.buffer, resize }, 20, 10)
  expect(resize).toHaveBeenCalledWith(20, 10)
})
