/*
 * Checks that a run of work ends where the person told the agent something.
 */
import { expect, test } from 'vitest'
import { turnSegments } from './part-kinds'
import type { TurnPart } from './turns'

const call = (name: string, told?: string): TurnPart => ({
  kind: 'tool',
  name,
  summary: '',
  input: '',
  output: '',
  ...(told && { told }),
})

test('what the agent does after the person has told it something comes below that', () => {
  const parts: TurnPart[] = [
    call('Read'),
    call('AskUserQuestion', 'Two cups'),
    { kind: 'text', text: ' ' },
    call('Edit'),
    call('Bash'),
    { kind: 'text', text: 'Done.' },
  ]
  // The blank text at 2 belongs to no run, so the second one starts at 3, with the edit.
  expect(turnSegments(parts).map(({ kind, start, parts }) => [kind, start, parts.length])).toEqual([
    ['work', 0, 2],
    ['work', 3, 2],
    ['answer', 5, 1],
  ])
})
