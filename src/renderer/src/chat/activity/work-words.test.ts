/*
 * Pins down how work is put into words: the tally by kind, the duration and the names of published
 * pages.
 */
import { expect, test } from 'vitest'
import type { ConversationTurn, ToolPart, TurnPart } from '../../../../shared/conversation/turns'
import { artifactLinks, formatWorkDuration, workSummary } from './work-words'

const tool = (name: string, more: Partial<ToolPart> = {}): TurnPart => ({
  kind: 'tool',
  name,
  summary: '',
  input: '{}',
  output: '',
  ...more,
})
const skill = { name: 'review', evidence: 'invocation', status: 'loaded' } as const

test('work is counted by kind, without plans', () => {
  const parts = ['Bash', 'Edit', 'Read', 'Write', 'TodoWrite', 'todo_write', 'Glob', 'WebFetch'].map(name =>
    tool(name),
  )
  const all: TurnPart[] = [
    ...parts,
    tool('Skill', { skill }),
    { kind: 'skill', skill },
    { kind: 'thinking', text: '' },
  ]
  // `Edit` and `Write` are the edits, `Read` and `Glob` the reads, and `WebFetch` the other tool;
  // a skill counts both as a call and as a part of its own.
  expect(workSummary(all)).toBe('2 skills · 2 edits · 2 file reads · 1 command · 1 other tool')
  expect(workSummary([{ kind: 'thinking', text: '' }])).toBe('')
})

// Time goes to the nearest second before it is split, so 59,600 ms is 60 s and reads "1m".
test.each([
  [59_400, '59s'],
  [59_600, '1m'],
  [61_000, '1m 1s'],
  [3_600_000, '1h 0m'],
  [0, '0s'],
  [-1, null],
  [Number.NaN, null],
])('%s ms of work', (ms, words) => {
  // `toISOString` throws on an invalid date, so NaN stands for a missing end.
  const end = Number.isNaN(ms) ? undefined : new Date(1e12 + ms).toISOString()
  expect(formatWorkDuration(new Date(1e12).toISOString(), end)).toBe(words)
})

test('published pages are named by their title, their file or their address', () => {
  const page = (id: string, input: object, more: Partial<ToolPart> = {}) =>
    tool('Artifact', {
      input: JSON.stringify(input),
      output: `At https://claude.ai/code/artifact/${id}.`,
      ...more,
    })
  const turns = [
    [page('a', { title: 'Old' }), page('b', { title: ' ', file_path: '/x/report.html' })],
    [page('a', { title: ' New ' }), page('c', {}), page('d', {}, { error: true })],
  ].map(parts => ({ parts }) as ConversationTurn)
  // Page `a` appears once, under its later title, trimmed; the failed `d` is left out, and pages
  // of the later turn come first. A blank title gives way to the file's name.
  expect(artifactLinks(turns).map(({ title }) => title)).toEqual([
    'New',
    'https://claude.ai/code/artifact/c',
    'report.html',
  ])
})
