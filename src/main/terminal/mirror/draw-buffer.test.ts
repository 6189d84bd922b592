/*
 * Checks that a snapshot, written into a fresh emulator of the same size, gives the same terminal
 * again. One test feeds seeded random output and compares everything visible, then restores the
 * cursor on both sides and compares once more. The others use fixed sequences for modes, for the
 * copy kept on disk and for the way letters are counted.
 */
import headless, { type Terminal } from '@xterm/headless'
import { expect, test } from 'vitest'
import { emulatorInternals } from '../../../shared/emulator/internals'
import { countEmojiAsWide } from '../../../shared/emulator/widths'
import { diskSnapshot, liveSnapshot } from './snapshot'

async function emulator(text: string, cols = 40, rows = 10): Promise<Terminal> {
  const terminal = new headless.Terminal({
    cols,
    rows,
    scrollback: 2000,
    scrollOnEraseInDisplay: true,
    allowProposedApi: true,
  })
  countEmojiAsWide(terminal)
  // Writing is asynchronous: the buffer holds the whole text only once the callback has run, so
  // each read has to wait for it.
  await new Promise<void>(resolve => terminal.write(text, resolve))
  return terminal
}

/** All that a person could tell two terminals apart by. */
function appearance({ buffer, cols }: Terminal) {
  const { active } = buffer
  // The length covers history as well as the screen, so lost or surplus history lines fail the
  // comparison, too.
  const lines = Array.from({ length: active.length }, (_, index) => {
    const line = active.getLine(index)!
    const cells = Array.from({ length: cols }, (_, column) => line.getCell(column)!)
    return {
      text: line.translateToString(true).trimEnd(),
      // The first line continues one that isn't there any more.
      wraps: index > 0 && line.isWrapped,
      backgrounds: cells.map(cell => cell.getBgColor()).join(),
      looks: cells
        .filter(cell => cell.getChars().trim() !== '')
        .map(cell =>
          [cell.getFgColor(), cell.isBold(), cell.isDim(), cell.isInverse(), cell.isUnderline()].join(),
        )
        .join(' '),
    }
  })
  return { type: active.type, lines, cursor: [active.cursorX, active.cursorY], history: active.baseY }
}

/** Always the same numbers for the same seed. */
function dice(seed: number): (sides: number) => number {
  let state = seed * 7919
  return sides => {
    // The product stays below 2 ** 53, so it is exact before `>>> 0` cuts it to 32 bits. A larger
    // multiplier would lose low bits.
    state = (state * 1664525 + 1013904223) >>> 0
    // The quotient is below 1, so the answer runs from 0 to sides - 1.
    return Math.floor((state / 2 ** 32) * sides)
  }
}

/** What a program may print: text in all widths and looks, cursor moves, erasing and inserting. */
function scribble(roll: (sides: number) => number, cols: number, rows: number): string {
  // These are functions so that a piece rolls its own numbers only when it is picked. Adding or
  // moving an entry changes what each seed prints.
  const draw = [
    () => 'word '.repeat(roll(cols)),
    () => 'x'.repeat(cols),
    () => '漢字あ'.repeat(roll(5)),
    () => '\r\n',
    () => '\r\n\n\n',
    () => 'é👍\t',
    () => '❤️👩‍💻1'.repeat(roll(5)),
    () => `\x1b[${roll(rows) + 1};${roll(cols) + 1}H`,
    () => `\x1b[${['', 1, 2, 4, 7, 22, 31, 42, 49, '38;5;200', '48;2;1;2;3'][roll(11)]}m`,
    () => `\x1b[${roll(3)}K`,
    () => '\x1b7',
    () => `\x1b[${roll(2) * 2}J`,
    () => `\x1b[${roll(4) + 1}${'ALMPX@'[roll(6)]}`,
  ]
  return Array.from({ length: 100 }, () => draw[roll(draw.length)]!()).join('')
}

test('A snapshot draws the same terminal again, whatever was printed', async () => {
  for (let seed = 1; seed <= 150; seed++) {
    const roll = dice(seed)
    const cols = 5 + roll(60)
    const rows = 2 + roll(20)
    let text = scribble(roll, cols, rows)
    // Every fifth seed goes on in the alternate screen, so that its snapshot must carry the normal
    // buffer behind it as well.
    if (seed % 5 === 0) text += `\x1b[?1049h${scribble(roll, cols, rows)}`
    const original = await emulator(text, cols, rows)
    const copy = await emulator(liveSnapshot(original).data, cols, rows)
    expect(appearance(copy), `seed ${seed}`).toEqual(appearance(original))
    // The program goes back to where it was, and writes on as it did there.
    for (const terminal of [original, copy]) {
      // The saved position and look can't be seen until they are used. Restoring the cursor and
      // printing a word brings them to light.
      await new Promise<void>(resolve => terminal.write('\x1b8back', resolve))
    }
    expect(appearance(copy), `seed ${seed}, restored`).toEqual(appearance(original))
  }
})

test('A view of a running full-screen program goes on with its modes; what is kept on disk has none', async () => {
  // The scroll region 2;8 counts rows from one and includes both ends, so the emulator holds it as
  // 1 and 7. With origin mode on, the cursor move after it counts from the top of that region.
  const settings = '\x1b[?1h\x1b[?2004h\x1b[?1002h\x1b[?1006h\x1b[?25l\x1b[2;8r\x1b[?6h\x1b[4;5H\x1b[7m'
  const original = await emulator(`$ editor\r\n\x1b[?1049h${settings}`)
  const copy = await emulator(liveSnapshot(original).data)
  expect(copy.modes).toEqual(original.modes)
  expect(appearance(copy)).toEqual(appearance(original))
  const { buffer, cursorHidden, mouseEncoding } = emulatorInternals(copy)!
  expect([buffer.scrollTop, buffer.scrollBottom, cursorHidden, mouseEncoding]).toEqual([1, 7, true, 'SGR'])

  const saved = await emulator(diskSnapshot(original).data)
  expect(saved.buffer.active.type).toBe('normal')
  expect(saved.buffer.active.getLine(0)!.translateToString(true)).toBe('$ editor')
  expect(saved.modes).toEqual((await emulator('')).modes)
})

test('A view counts letters as the program did that drew them', async () => {
  // The shell's line is drawn before mode 2027 is on, so the vowel sign has cell 3 to itself. In
  // the full-screen program both code points share cell 0, and the exclamation mark lands in cell
  // 1.
  const original = await emulator('$ का\r\n\x1b[?1049h\x1b[H\x1b[?2027hका!')
  const { normal, active } = (await emulator(liveSnapshot(original).data)).buffer
  expect(normal.getLine(0)!.getCell(3)!.getChars()).toBe('ा')
  expect(active.getLine(0)!.getCell(1)!.getChars()).toBe('!')
})
