/*
 * Checks, on real headless terminals, that text read straight from the cell numbers equals the
 * public reading or is null, and that the alternate screen holds no more than its visible cells.
 * Output is awaited before a buffer is read, because the terminal parses it later.
 */
import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { keepProgramsOnScreen, quickText } from './internals'

// The cursor jump leaves unwritten cells that must read as spaces, and 300 characters outgrow the
// initial array of 256.
test.each([
  ['', true],
  ['a  b  ', true],
  ['one\x1b[5Cfive', true],
  ['añ日本', true],
  ['x'.repeat(300), true],
  ['e\u0301', false],
  ['a 😀', false],
])('reads %j as the emulator does', async (text, isQuick) => {
  const terminal = new headless.Terminal({ cols: 300, rows: 2, allowProposedApi: true })
  await new Promise<void>(resolve => terminal.write(text, resolve))
  const line = terminal.buffer.active.getLine(0)!
  expect(quickText(line)).toBe(isQuick ? line.translateToString(true) : null)
})

test('a full-screen program has no history, also after the terminal became lower', async () => {
  const terminal = new headless.Terminal({ cols: 20, rows: 20, allowProposedApi: true })
  keepProgramsOnScreen(terminal)
  terminal.resize(20, 8)
  await new Promise<void>(resolve => terminal.write(`\x1b[?1049h${'row\r\n'.repeat(30)}`, resolve))
  expect(terminal.buffer.active).toMatchObject({ type: 'alternate', length: 8, baseY: 0 })
})

test('a full-screen program keeps nothing beside a narrower screen, not even half a character', async () => {
  const terminal = new headless.Terminal({ cols: 20, rows: 3, allowProposedApi: true })
  keepProgramsOnScreen(terminal)
  await new Promise<void>(resolve => terminal.write('\x1b[?1049h0123456789abcdef\r\n012345678漢字', resolve))
  const shown = () => [0, 1].map(row => terminal.buffer.active.getLine(row)!.translateToString(true))
  // The first wide character takes columns 9 and 10, so this width halves it and its remaining
  // cell must turn blank.
  terminal.resize(10, 3)
  expect(shown()).toEqual(['0123456789', '012345678'])
  terminal.resize(15, 3)
  expect(shown()).toEqual(['0123456789', '012345678'])
})
