/*
 * Checks that previewLines trims, deduplicates and limits a terminal's lines, and that it drops
 * noise such as frames, prompts and banners.
 */
import { expect, test } from 'vitest'
import { previewLines } from './preview-lines'

test.each<[what: string, lines: string[], shown: string[]]>([
  ['a rule behind the text', ['Summary ═══ ───', 'Results ━━'], ['Summary ═══', 'Results']],
  [
    'lines that repeat others',
    ['Running tests', 'Running', 'Running tests (3 of 9)', 'Done here'],
    ['Running tests', 'Done here'],
  ],
  [
    'the last ones only',
    ['one line', 'two lines', '', 'three lines', 'four lines'],
    ['three lines', 'four lines'],
  ],
])('The preview shows %s', (_what, lines, shown) => {
  expect(previewLines(lines, 2)).toEqual(shown)
  // Zero needs its own check: a plain slice(-count) would return the whole list here, since -0
  // counts as 0.
  expect(previewLines(lines, 0)).toEqual([])
})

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
  // The second line has to survive, so a result that is merely empty can't pass.
  expect(previewLines([line, 'kept line'], 10)).toEqual(['kept line'])
})
