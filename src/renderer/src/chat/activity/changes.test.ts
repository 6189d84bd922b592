/*
 * Checks `lineDiff` and `toolChanges` through a compact notation, in which each line of a diff is
 * its mark followed by its text.
 */
import { expect, test } from 'vitest'
import { type DiffLine, lineDiff, toolChanges } from './changes'

const MARKS = { same: ' ', add: '+', del: '-' }
const written = (lines: DiffLine[] | null) => lines?.map(({ kind, text }) => MARKS[kind] + text) ?? null

// In the swap, dropping "a" and adding "b" leave an equally long common rest, and the tie goes to
// the deletion. A lone newline is two empty lines, while an empty text has none.
test.each([
  ['a\nb\nc', 'a\nx\nc', [' a', '-b', '+x', ' c']],
  ['a\nb', 'b\na', ['-a', ' b', '+a']],
  ['', 'a', ['+a']],
  ['\n', '', ['-', '-']],
  ['a\r', 'a', ['-a\r', '+a']],
  ['', '', []],
])('%j becomes %j', (before, after, lines) => expect(written(lineDiff(before, after))).toEqual(lines))

test('texts that are too long to compare are replaced as a whole', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, index) => index).join('\n')
  const kinds = (before: number, after: number) =>
    new Set(lineDiff(lines(before), lines(after)).map(({ kind }) => kind))
  // 500 × 500 is 250,000, just within the limit; 501 × 500 is 250,500 and past it.
  expect(kinds(500, 500)).toEqual(new Set(['same']))
  expect(kinds(501, 500)).toEqual(new Set(['del', 'add']))
})

const edit = (before: unknown, after: unknown) => ({ old_string: before, new_string: after })

test.each([
  ['Edit', edit('a', 'b'), ['-a', '+b']],
  ['edit', edit('a', 'b'), ['-a', '+b']],
  ['Edit', edit('a', undefined), null],
  ['MultiEdit', { edits: [edit('a', 'b'), edit('', 'c')] }, ['-a', '+b', ' ⋯', '+c']],
  ['MultiEdit', { edits: [edit('a', 'b'), null] }, null],
  ['Write', { content: 'a\n' }, ['+a', '+']],
  ['Bash', { command: 'ls' }, null],
  ['apply_patch', { input: '--- a\n-b\n+c' }, [' --- a', '--b', '++c']],
])('%s of %j', (name, input, lines) => {
  expect(written(toolChanges({ name, input: JSON.stringify(input) }, input))).toEqual(lines)
})

test('a patch is known by its first line, whatever tool takes it', () => {
  // The parsed input is empty in this call, so the raw text alone decides.
  const input = '*** Begin Patch\n+++ b\n+c'
  expect(written(toolChanges({ name: 'shell', input }, {}))).toEqual([' *** Begin Patch', ' +++ b', '++c'])
})
