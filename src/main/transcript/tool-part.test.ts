/*
 * Pins down how a tool's output is cut to its limit and how a call is summed up in one line. Both
 * functions are called directly with small literal inputs.
 */
import { expect, test } from 'vitest'
import type { ToolPart } from '../../shared/conversation/turns'
import { toolSummary, trimOutput } from './tool-part'

// Each pair sits on a limit and one past it.
test.each([
  ['Bash', 4000, 4000],
  ['Bash', 4001, 4000],
  ['get_goal', 16_000, 16_000],
  ['get_goal', 16_001, 16_000],
])('%s with an output of %i characters keeps %i', (name, length, kept) => {
  const tool: ToolPart = { kind: 'tool', name, summary: '', input: '', output: '' }
  trimOutput(tool, 'x'.repeat(length), 'ref')
  const cut = length > kept
  expect(tool.output).toBe('x'.repeat(kept) + (cut ? '\n… trimmed' : ''))
  expect([tool.output_ref, tool.output_size]).toEqual(cut ? ['ref', length] : [undefined, undefined])
})

test('an output is measured and cut without its colours', () => {
  const tool: ToolPart = { kind: 'tool', name: 'Bash', summary: '', input: '', output: '' }
  // Each line has 20 characters with its colour codes and 11 without. The 360 lines come to 7200
  // raw but 3960 stripped, which is under the limit of 4000.
  trimOutput(tool, '\x1b[32m✓\x1b[0m src/a.ts\n'.repeat(360), 'ref')
  expect(tool).toEqual({ ...tool, output: '✓ src/a.ts\n'.repeat(360), output_ref: undefined })
})

// The first field that is neither undefined nor null decides alone: a `path` of 7 is no string, so
// the tool's name is used and `pattern` isn't tried.
test.each([
  ['Bash', { command: 'npm test', description: ' Run the tests ' }, 'Run the tests'],
  ['Bash', { command: 'npm test', description: ' ' }, 'npm test'],
  ['run', { code: '1', summary: 'Count', description: 'no' }, 'Count'],
  ['run', { code: '1', command: 'c', description: 'no' }, 'c'],
  ['Read', { file_path: 'x'.repeat(121) }, 'x'.repeat(120)],
  ['Read', { path: null, pattern: '*.ts' }, '*.ts'],
  ['Read', { path: 7, pattern: '*.ts' }, 'Read'],
  ['TodoWrite', {}, 'TodoWrite'],
  ['task', { tasks: [{ task_summary: 'a' }, null, { description: ' b ' }] }, 'a · b'],
  ['task', { description: 'one', prompt: 'p' }, 'one'],
  ['task', { tasks: [], path: 'p' }, 'p'],
])('%s %o is summed up as %s', (name, input, summary) => {
  expect(toolSummary(name, input)).toBe(summary)
})
