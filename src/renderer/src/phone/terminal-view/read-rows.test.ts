/*
 * Fills small headless terminals and checks that rows read in one are found again in another with
 * different content. The write callback is awaited because xterm parses asynchronously.
 */
import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { findRows, readRows } from './read-rows'

async function terminal(lines: readonly string[]) {
  const emulator = new headless.Terminal({ cols: 20, rows: 4, scrollback: 50, allowProposedApi: true })
  await new Promise<void>(resolve => emulator.write(lines.join('\r\n'), resolve))
  return emulator
}

const numbered = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `row ${from + index}`)

// The rows read are "row 8" to "row 11". In the last case they stand at 0 and at 12, and 12 wins
// because it is nearer to 8. With no match, the old position 8 stays.
test.each([
  ['more was printed below', numbered(0, 40), 8],
  ['the first lines have left the history', numbered(5, 40), 3],
  ['a line among them was written anew', [...numbered(0, 9), 'other', ...numbered(11, 20)], 8],
  ['nothing of them is left', Array(30).fill('other'), 8],
  ['the same stands in several places', [...numbered(8, 11), ...numbered(0, 30)], 12],
])('finds rows again when %s', async (_, now, row) => {
  const read = readRows(await terminal(numbered(0, 20)), 8)
  expect(findRows(read, await terminal(now))).toBe(row)
})
