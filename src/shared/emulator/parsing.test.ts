/*
 * Holds a headless terminal with parseInTurns and keepLinks against a plain one, or against the
 * lines it should show. Text goes in through a write that resolves once it is parsed, and the
 * lines are read back afterwards. Besides equal results, the tests check that other tasks get
 * turns during a long write, and that an error while parsing reaches the report and leaves the
 * terminal usable.
 */
import headless from '@xterm/headless'
import { expect, test, vi } from 'vitest'
import { emulatorInternals } from './internals'
import { keepLinks } from './links'
import { parseInTurns } from './parsing'

function open({ cols = 20, rows = 4, isOurs = true } = {}) {
  const terminal = new headless.Terminal({ cols, rows, allowProposedApi: true })
  const report = vi.fn()
  if (isOurs) {
    parseInTurns(terminal, report)
    keepLinks(terminal)
  }
  const write = (text: string) => new Promise<void>(resolve => terminal.write(text, resolve))
  const lines = () => {
    const { active } = terminal.buffer
    return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true))
  }
  return { terminal, report, write, lines }
}

const FILL = 'one\r\ntwo\r\nthree\r\nfour\x1b[2;3H'

test.each(['L', 'M', 'S', 'T', 'I', 'Z'])(
  'a %s with the largest number does what it does with one that fits the screen',
  async final => {
    const [ours, plain] = [open(), open({ isOurs: false })]
    await ours.write(`${FILL}\x1b[2147483647${final}x`)
    // 20 is no less than the 4 rows and the 20 columns, so both numbers go as far as the screen
    // allows.
    await plain.write(`${FILL}\x1b[20${final}x`)
    expect(ours.lines()).toEqual(plain.lines())
  },
)

test('a binary file is drawn without a word about each sequence that no terminal knows', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {})
  const sequences = '\x1b[é'.repeat(50)
  await open({ isOurs: false }).write(sequences)
  // Shows that the sequence does bring a message by itself; otherwise the silence below would
  // prove nothing.
  expect(said).toHaveBeenCalled()
  said.mockClear()
  await open().write(sequences)
  expect(said).not.toHaveBeenCalled()
})

test('a character is repeated at most until the screen is full', async () => {
  const { write, lines } = open()
  await write('x\x1b[2147483647b')
  // One x was printed, and 20 * 4 / 1 = 80 repeats are let through.
  expect(lines().join('')).toBe('x'.repeat(20 * 4 + 1))
})

test.each([
  ['x\x1b[4000b\r\x1b[40S\x1b[3L', 2],
  ['\x1bc\x1b[?1049h\x1b[J\x1b[?1049l', 2],
  // Each step ends within one of them.
  ['😀', 0],
])('%j a thousand times in one write lets others have a turn in between', async (part, atLeast) => {
  const size = { cols: 120, rows: 40 }
  const [ours, plain] = [open(size), open({ ...size, isOurs: false })]
  // The x in front shifts each 😀 to an odd index, so a step of 256 code units ends between its
  // halves at 255 and 256.
  const text = `x${part.repeat(1000)}\x1b[H\x1b[31mthe end`
  let turns = 0
  const timer = setInterval(() => turns++, 0)
  await ours.write(text)
  clearInterval(timer)
  expect(turns).toBeGreaterThanOrEqual(atLeast)
  await plain.write(text)
  expect(ours.lines()).toEqual(plain.lines())
})

test.each([
  ['at once', ''],
  ['after others had a turn', '\x1b[40S'.repeat(4000)],
])('an emulator goes on after a sequence that it stumbles over %s', async (_when, before) => {
  const { terminal, report, write, lines } = open({ cols: 10, rows: 3 })
  // Erasing above the cursor from the last cell of a screen without history.
  await write(`${before}\x1b[3;10H\x1b[1J`)
  // A second write shows that the emulator still takes in text after the fault.
  await write('\x1b[1;1Hgoes on')
  expect(report).toHaveBeenCalledOnce()
  expect(lines()[0]).toBe('goes on')
  expect(emulatorInternals(terminal)).toMatchObject({ cursorHidden: false, mouseEncoding: 'DEFAULT' })
})

test('a character takes no more accents than any writing has', async () => {
  const { write, lines } = open()
  await write(`e${'\u0301'.repeat(20)}x${'\u0301'.repeat(10_000)}y`)
  // The x and 63 accents make the 64 code units that a character may have; the e with its 20 stays
  // whole.
  expect(lines()[0]).toBe(`e${'\u0301'.repeat(20)}x${'\u0301'.repeat(63)}y`)
})

test('lines within a link that a program never ended cost no more than others', async () => {
  const { terminal, write } = open()
  await write(`\x1b]8;;https://example.com\x07${'line\r\n'.repeat(100)}`)
  // Each would hear of every line that is printed.
  expect(terminal.markers).toEqual([])
})
