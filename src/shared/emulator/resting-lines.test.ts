/*
 * Writes the same text to two terminals, lets the history of only one rest, and checks that both
 * hold the same cells. The history is put to rest again before each further step, be it a read,
 * more output or a resize. How many lines are awake is found by letting them rest, which makes the
 * order of the checks matter.
 */
import headless, { type Terminal } from '@xterm/headless'
import { beforeEach, expect, test } from 'vitest'
import { type LineParts, letLinesRest, onlyRead, RestingLine } from './internals'
import { letHistoryRest } from './resting-lines'

const HISTORY = 1000
const ROWS = 5

let terminal: Terminal
let same: Terminal

const write = (text: string) =>
  Promise.all([terminal, same].map(each => new Promise<void>(resolve => each.write(text, resolve))))

/**
 * Keeps the line as it is, so counting changes nothing that a later comparison reads.
 */
class Rested extends RestingLine {
  constructor(private readonly line: LineParts) {
    super()
  }
  awaken = () => this.line
}

/** How many lines of the history are awake. Afterwards, none is. */
const awake = () => {
  let count = 0
  letLinesRest(terminal, HISTORY, line => {
    count++
    return new Rested(line)
  })
  return count
}

interface InnerCell {
  fg: number
  bg: number
  extended: { urlId: number; underlineStyle: number }
}

/** All that a buffer holds, cell by cell. */
function content({ buffer: { normal }, cols }: Terminal): unknown[] {
  return Array.from({ length: normal.length }, (_, row) => {
    const line = normal.getLine(row)!
    const cells = Array.from({ length: cols }, (_, column) => {
      const { fg, bg, extended } = line.getCell(column) as unknown as InnerCell
      const cell = line.getCell(column)!
      return [cell.getChars(), cell.getWidth(), fg, bg, extended.urlId, extended.underlineStyle]
    })
    return [line.isWrapped, line.translateToString(true), cells]
  })
}

beforeEach(() => {
  const options = { cols: 40, rows: ROWS, scrollback: HISTORY, allowProposedApi: true }
  terminal = new headless.Terminal(options)
  same = new headless.Terminal(options)
})

/**
 * The 90 x take three rows of 40 columns, so a round fills nine rows. The joined accent, the link
 * and the curly underline are kept outside the cells' numbers, and the empty line is nothing but
 * blanks.
 */
const LINES = [
  'plain',
  '\x1b[1;31mred\x1b[0m and \x1b[48;2;1;2;255mblue behind\x1b[K\x1b[0m',
  'wide 日本語 한글 and 🙂, joined e\u0301',
  'x'.repeat(90),
  'a\x1b[20Cgap',
  '\x1b]8;;https://example.com\x1b\\link\x1b]8;;\x1b\\ \x1b[4:3mcurly\x1b[0m',
  '',
]

test('what rests comes back as it was, and the emulator goes on with it', async () => {
  for (let round = 0; round < 20; round++) await write(`${LINES.join('\r\n')}\r\n`)
  await letHistoryRest(terminal)
  expect(awake()).toBe(0)
  const first = () => terminal.buffer.normal.getLine(0)!.translateToString(true)
  // Evaluated from left to right: the read comes first, then the count, which puts a woken line
  // back to rest.
  expect([onlyRead(first), awake()]).toEqual(['plain', 0])
  expect([first(), awake()]).toEqual(['plain', 1])
  await write('more\r\n'.repeat(3))
  expect(content(terminal)).toEqual(content(same))

  await letHistoryRest(terminal)
  for (const each of [terminal, same]) each.resize(25, 9)
  expect(content(terminal)).toEqual(content(same))
  await letHistoryRest(terminal)
  for (const each of [terminal, same]) each.resize(60, 3)
  expect(content(terminal)).toEqual(content(same))

  // A full history gives its oldest lines to the newest.
  await letHistoryRest(terminal)
  // 200 rounds of nine rows are 1800, beyond the 1000 that the history holds.
  await write(`${LINES.join('\r\n')}\r\n`.repeat(200))
  await letHistoryRest(terminal)
  await write('\x1b[2J\x1b[Hlast \x1b[3J'.repeat(2))
  expect(content(terminal)).toEqual(content(same))
})
