/*
 * Checks which lines of raw terminal output survive as a preview: control sequences go, pieces of
 * a line are joined, and noise and repetitions are dropped. The last test also bounds the time and
 * the length of a line for output that never ends one.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../../test/processor-time'
import { PreviewLines } from './preview-lines'

function preview(...chunks: string[]): string[] {
  const lines = new PreviewLines()
  for (const chunk of chunks) lines.add(chunk)
  return lines.last(10)
}

test.each<[what: string, chunks: string[], lines: string[]]>([
  [
    'colours and cursor moves',
    ['\x1b[1;32mBuilt\x1b[0m in 3 s\x1b[K\r\n\x1b[2Aready now\n'],
    ['Built in 3 s', 'ready now'],
  ],
  [
    'a title, ended either way',
    ['\x1b]0;title\x07first line\n\x1b]2;other\x1b\\second line\n'],
    ['first line', 'second line'],
  ],
  ['a line in two chunks', ['Compiling 12', ' modules\n'], ['Compiling 12 modules']],
  ['a chunk after a whole line', ['first line\n', 'second line\n'], ['first line', 'second line']],
  ['a line still being written', ['first line\nhalf of the'], ['first line', 'half of the']],
  ['a rule behind the text', ['Summary ═══ ───\nResults ━━\n'], ['Summary ═══', 'Results']],
  [
    'lines that repeat others',
    ['Running tests\nRunning\nRunning tests (3 of 9)\nDone here\n'],
    ['Running tests', 'Done here'],
  ],
])('The preview reads %s', (_what, chunks, lines) => {
  // These chunks stay far below 16 * 1024 characters, so nothing is read before `last`, which
  // joins them first. A sequence or line cut between two chunks is therefore whole again.
  expect(preview(...chunks)).toEqual(lines)
})

// 'abc' and '❯' already fail for having fewer than four characters; the others need a pattern of
// their own.
test.each([
  'abc',
  '12345',
  '·····',
  'a ────── b',
  '│ ┃ ╭ ╮ █ ░',
  '?2026h',
  '❯',
  '⏵⏵ bypass permissions on',
  'shift+tab to cycle',
  '2 MCP servers failed',
  'see /mcp for info',
  'Claude Code v2.1.0',
  'Opus 4.5 · high',
  'Claude Max',
  '* ▮▮▯▯ *',
  'cycle)',
])('The preview leaves out %j', line => {
  expect(preview(`${line}\nkept line\n`)).toEqual(['kept line'])
})

test('The preview keeps the last ten lines, and stays small and quick whatever is printed', () => {
  const lines = new PreviewLines()
  for (let index = 0; index < 30; index++) lines.add(`Step ${String.fromCharCode(65 + index)} done\n`)
  expect(lines.last(10)).toHaveLength(10)
  // The codes run from 65 to 94, so the last two characters are ']' (93) and '^' (94).
  expect(lines.last(2)).toEqual(['Step ] done', 'Step ^ done'])
  // Zero needs its own case in `last`, since `slice(-0)` would return every line.
  expect(lines.last(0)).toEqual([])

  // None of these holds a line break, so the open line would grow with each chunk if it were not
  // cut to 1000 characters.
  for (const endless of ['spinning ', '—'.repeat(4000), '\x1bP', '* '.repeat(2000), '\x1b]8;;x']) {
    const taken = processorTime(() => {
      for (let index = 0; index < 5000; index++) lines.add(endless)
    })
    expect(taken, endless).toBeLessThan(2000)
    expect(lines.last(1)[0]!.length).toBeLessThanOrEqual(1000)
  }
})
