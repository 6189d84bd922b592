/*
 * Sends the same text to two headless terminals, one that gets all of it and one that gets it by
 * way of WaitingOutput or OutputFeed, and compares what both hold. The first test calls takeSeen
 * directly; the others drive a whole feed and look at the order of its callbacks and at its rests.
 * A terminal parses later than it is written to, so each comparison first waits for a callback.
 */
import headless from '@xterm/headless'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { OutputFeed } from './output-feed'
import { WaitingOutput } from './waiting-output'

const open = () => new headless.Terminal({ cols: 40, rows: 10, scrollback: 50, allowProposedApi: true })

const write = (terminal: InstanceType<typeof headless.Terminal>, text: string) =>
  new Promise<void>(resolve => terminal.write(text, resolve))

/** Everything that a person could scroll to, with its colours and the cursor's place. */
function contents(terminal: InstanceType<typeof headless.Terminal>): string {
  const { active } = terminal.buffer
  const lines = Array.from({ length: active.length }, (_, row) => {
    const line = active.getLine(row)!
    const { length } = line
    const colours = Array.from({ length }, (_, column) => {
      const cell = line.getCell(column)!
      return [cell.getFgColor(), cell.getBgColor(), cell.isBold()]
    })
    return `${line.translateToString()} ${colours.join(' ')}`
  })
  return `${lines.join('\n')}\n${active.cursorX},${active.cursorY}`
}

const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => `${from + index}\r\n`).join('')

// With 50 lines of history and 10 rows, the last 50 + 2 * 10 = 70 lines stay, and so do the first
// 11. Of 1000 numbers in one piece, 11 to 929 are dropped. The cases that expect no shortening
// have too few lines without other control sequences, or no CR LF to cut behind.
test.each([
  { what: 'numbers', text: numbers(0, 1000), isShortened: true },
  { what: 'a colour in front', text: `\x1b[32mgreen ${numbers(0, 1000)}`, isShortened: true },
  {
    what: 'wrapped lines',
    text: '한국어 🙂 a line that is wider than the terminal is\r\n'.repeat(500),
    isShortened: true,
  },
  { what: 'too little to fill the history', text: numbers(0, 60), isShortened: false },
  {
    what: 'colours',
    text: `${'\x1b[0;1;31mred\x1b[39m\x1b[K\r\n'.repeat(500)}\x1b[44m${numbers(0, 80)}`,
    isShortened: true,
  },
  {
    what: 'a title in the middle',
    text: `${numbers(0, 500)}\x1b]0;title\x07\x1b[7m${numbers(500, 1000)}`,
    isShortened: true,
  },
  { what: 'a title in every line', text: '\x1b]0;title\x07line\r\n'.repeat(500), isShortened: false },
  { what: 'line feeds alone', text: 'a\n'.repeat(1000), isShortened: false },
  {
    what: 'a count in place behind lines',
    text: numbers(0, 65) + '\x1b[A50 %\r\n'.repeat(60),
    isShortened: false,
  },
  { what: 'a scroll region', before: '\x1b[3;6r', text: numbers(0, 1000), isShortened: true },
  { what: 'the other screen', before: '\x1b[?1049h', text: numbers(0, 1000), isShortened: true },
])(
  'an emulator ends up the same without lines that nobody could see: $what',
  async ({ before = '', text, isShortened }) => {
    // The second length cuts lines and control sequences in every place.
    for (const pieceLength of [text.length, 97]) {
      const whole = open()
      const spared = open()
      // Goes around the waiting output, which therefore knows nothing of a scroll region or
      // another screen that is in force.
      for (const terminal of [whole, spared]) await write(terminal, `first\r\nsecond${before}`)
      const waiting = new WaitingOutput()
      for (let start = 0; start < text.length; start += pieceLength)
        waiting.add(text.slice(start, start + pieceLength))
      const shortened = waiting.takeSeen(spared.options.scrollback!, spared.rows).join('')
      // Without this, a takeSeen that leaves nothing out would pass as well.
      expect(shortened.length < text.length).toBe(isShortened)
      await write(whole, text)
      await write(spared, shortened)
      expect(contents(spared)).toBe(contents(whole))
    }
  },
)

test('everything written is answered in order, and a look in between sees exactly what came before it', async () => {
  const whole = open()
  const fed = open()
  const feed = new OutputFeed(fed)
  const order: string[] = []
  let seen = ''
  for (let part = 0; part < 40; part++) {
    const text = numbers(part * 500, part * 500 + 500)
    feed.write(text, () => order.push(`write ${part}`))
    // Stops behind part 25, to hold just what the look should see.
    if (part <= 25) whole.write(text)
    if (part === 25) {
      feed.afterParsing(() => {
        order.push('look')
        seen = contents(fed)
      })
    }
  }
  await new Promise<void>(resolve => feed.afterParsing(resolve))
  const expected = Array.from({ length: 40 }, (_, part) => `write ${part}`)
  expected.splice(26, 0, 'look')
  expect(order).toEqual(expected)
  await write(whole, '')
  expect(seen).toBe(contents(whole))
  await write(whole, numbers(26 * 500, 40 * 500))
  expect(contents(fed)).toBe(contents(whole))
})

test('after a flood the emulator rests, and goes on by itself', async () => {
  const whole = open()
  const fed = open()
  const feed = new OutputFeed(fed)
  // The first text has 128,890 characters, more than the 65,536 of a flood, so a rest begins once
  // it is parsed. The other two are then taken at once and wait, which is why the feed is behind
  // afterwards.
  for (const text of [numbers(0, 20_000), 'more\r\n', 'and more']) {
    whole.write(text)
    await new Promise<void>(resolve => feed.write(text, resolve))
  }
  expect(feed.isBehind).toBe(true)
  await eventually(() => expect(feed.isBehind).toBe(false))
  const writes = vi.spyOn(fed, 'write')
  await new Promise(resolve => setTimeout(resolve, 50))
  // The two short texts prolong the flood and bring a second rest, which ends with one empty
  // write. More would mean that the feed does not settle.
  expect(writes.mock.calls.length).toBeLessThan(2)
  await write(whole, '')
  expect(contents(fed)).toBe(contents(whole))
})

test.each([
  ['without a pause floods the emulator also when that keeps up', 0, true],
  ['with pauses does not', 100, false],
])('a program that prints %s', async (_what, pause, rests) => {
  // Starts at 1, since an idleSince of 0 means busy.
  let now = 1
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now)
  const feed = new OutputFeed(open())
  let hasRested = false
  for (let part = 0; part < 40; part++) {
    await new Promise<void>(resolve => feed.write(numbers(part * 500, part * 500 + 500), resolve))
    // Without pauses the sum of the parts passes 65,536 characters in part 21, and part 22 is left
    // waiting in the rest. A pause of 100 ms is above the 12 that start the sum anew.
    hasRested ||= feed.isBehind
    now += pause
  }
  clock.mockRestore()
  expect(hasRested).toBe(rests)
})
