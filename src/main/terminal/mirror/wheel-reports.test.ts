/*
 * A real headless emulator is fed mode switches, and `wheelReports` must then return the exact
 * bytes due to the program in it.
 */
import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { wheelReports } from './wheel-reports'

test.each([
  ['a shell', '', 2, ''],
  ['a pager', '\x1b[?1049h\x1b[?1h', 2, '\x1bOB\x1bOB'],
  ['an editor', '\x1b[?1049h', -1, '\x1b[A'],
  ['an editor that is to go to its end', '\x1b[?1049h', 5000, ''],
  ['one that listens to the mouse', '\x1b[?1049h\x1b[?1000h\x1b[?1006h', -1, '\x1b[<64;11;3M'],
  ['one that wants reports of another kind', '\x1b[?1049h\x1b[?1000h', 1, ''],
])('%s hears of a finger that scrolls', async (_, start, rows, reports) => {
  // The middle of 20 by 4 is column (20 >> 1) + 1 = 11 and row (4 >> 1) + 1 = 3, as in the SGR
  // case.
  const terminal = new headless.Terminal({ cols: 20, rows: 4, allowProposedApi: true })
  await new Promise<void>(resolve => terminal.write(start, resolve))
  expect(wheelReports(terminal, rows)).toBe(reports)
})
