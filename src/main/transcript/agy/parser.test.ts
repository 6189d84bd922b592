/*
 * Checks how the lines of a step ledger become the turns of a conversation, and how the texts in
 * them are prepared for display. The parser tests write JSON lines, one record each, and compare
 * the snapshots taken in between. The last tests call the helpers for user words, tool output and
 * call summaries directly.
 */
import { expect, test } from 'vitest'
import { createAgyTranscriptParser } from './parser'
import { callSummary } from './step'
import { agyResultText, agyUserText } from './turns'

/**
 * at(2) gives 10:00:02; the index fills the seconds, so real times need whole numbers from 0 to
 * 59.
 */
const at = (seconds: number) => `2026-03-01T10:00:${String(seconds).padStart(2, '0')}Z`

/** A line of the ledger; its time is its index in seconds. */
function step(index: number, type: string, fields: object = {}): string {
  // The fields are spread last, so a test can replace the status or the time. The newline is what
  // completes a record.
  return `${JSON.stringify({ step_index: index, type, status: 'DONE', created_at: at(index), ...fields })}\n`
}
const call = (CommandLine: string) => ({ name: 'run_command', args: { CommandLine } })

test('a conversation with reasoning, calls answered in order and a final answer', () => {
  const parser = createAgyTranscriptParser()
  // One character more than the 4000 that the expected output keeps.
  const long = 'x'.repeat(4001)
  parser.write(
    [
      step(0, 'USER_INPUT', { content: '<USER_REQUEST>\nFix it\n</USER_REQUEST>' }),
      step(1, 'EPHEMERAL_MESSAGE', { content: 'not shown' }),
      step(2, 'PLANNER_RESPONSE', { thinking: 'Hm.', tool_calls: [call('ls'), { args: {} }, call('cat a')] }),
      step(3, 'GENERIC', { content: `Created At: now\nCompleted At: now\n${long}` }),
    ].join(''),
  )
  const tool = { kind: 'tool', name: 'run_command', output: '' }
  // The two time lines above the output count neither in the text nor in the size: 4001 is the
  // length of the x's alone. The reference carries the index of the output's step, 3.
  const ls = {
    ...tool,
    summary: 'ls',
    input: '{\n  "CommandLine": "ls"\n}',
    output: `${long.slice(1)}\n… trimmed`,
    output_ref: 'agy-step:3',
    output_size: 4001,
  }
  // The call without a name is left out, so the single output so far goes to `ls` and `cat a`
  // still waits.
  const cat = { ...tool, summary: 'cat a', input: '{\n  "CommandLine": "cat a"\n}', state: 'pending' }
  const user = { role: 'user', ts: at(0), parts: [{ kind: 'text', text: 'Fix it' }] }
  const work = [{ kind: 'thinking', text: 'Hm.' }, ls, cat]
  expect(parser.snapshot()).toStrictEqual([
    user,
    { role: 'assistant', ts: at(2), end_ts: at(3), parts: work },
  ])

  parser.write(step(4, 'GENERIC', { content: 'words' }) + step(5, 'PLANNER_RESPONSE', { content: 'Done.' }))
  // The second output went to the second call. Its `state` must be absent rather than undefined,
  // as toStrictEqual tells these apart.
  const answered = {
    role: 'assistant',
    ts: at(2),
    end_ts: at(5),
    done: { at: at(5), started: true },
    parts: [
      { kind: 'thinking', text: 'Hm.' },
      ls,
      { ...tool, summary: 'cat a', input: cat.input, output: 'words' },
      { kind: 'text', text: 'Done.' },
    ],
  }
  expect(parser.snapshot()).toStrictEqual([user, answered])

  // No call waits any more, so this output becomes a part of its own, named after its step, and
  // the turn no longer counts as done.
  parser.write(step(6, 'GENERIC', { content: 'late' }))
  const [, turn] = parser.snapshot()
  expect(turn!.done).toBeUndefined()
  expect(turn!.parts.at(-1)).toStrictEqual({
    kind: 'tool',
    name: 'Tool output',
    summary: 'Step 6',
    input: '',
    output: 'late',
  })
})

test('a step that is logged again replaces its record and what came after it', () => {
  const parser = createAgyTranscriptParser()
  parser.write(step(0, 'USER_INPUT', { content: 'a' }))
  // A response that is still running adds no turn.
  parser.write(step(1, 'PLANNER_RESPONSE', { status: 'RUNNING', content: 'hal' }))
  expect(parser.snapshot()).toHaveLength(1)
  parser.write(step(1, 'PLANNER_RESPONSE', { content: 'half' }) + step(2, 'USER_INPUT', { content: 'b' }))
  expect(parser.snapshot()).toHaveLength(3)
  // Step 1 comes again after step 2: its new content takes the place of the old answer, and the
  // `b` of step 2 goes with it.
  parser.write(step(1, 'USER_INPUT', { content: 'c' }))
  expect(parser.snapshot().map(turn => turn.parts)).toEqual([
    [{ kind: 'text', text: 'a' }],
    [{ kind: 'text', text: 'c' }],
  ])
})

// The last column lists the state of each call in order. A call without output stops being pending
// once newer calls or words of the person follow; an output that is still running leaves it
// pending.
test.each([
  ['newer calls', step(2, 'PLANNER_RESPONSE', { tool_calls: [call('b')] }), [undefined, 'pending']],
  ['the person writes on', step(2, 'USER_INPUT', { content: 'Stop' }), [undefined]],
  ['the output is not finished', step(2, 'GENERIC', { status: 'RUNNING', content: 'x' }), ['pending']],
])('an unanswered call when %s', (_, next, states) => {
  const parser = createAgyTranscriptParser()
  parser.write(step(1, 'PLANNER_RESPONSE', { tool_calls: [call('a')] }) + next)
  const tools = parser.snapshot().flatMap(turn => turn.parts.filter(part => part.kind === 'tool'))
  expect(tools.map(tool => tool.state)).toEqual(states)
  expect(tools[0]!.output).toBe('')
})

test('damaged lines are skipped, and an unfinished last line shows without being kept', () => {
  const parser = createAgyTranscriptParser()
  // A time that is not a string becomes null, and the step is kept.
  const good = step(3, 'USER_INPUT', { content: 'kept', created_at: 5 })
  const next = step(4, 'PLANNER_RESPONSE', { content: 'more', tool_calls: 'none' })
  // In turn: cut-off JSON, an empty line, null, an array, a negative index, a fractional index and
  // a record without a type.
  parser.write(
    `${good}{"step_index": 1, "ty\n\nnull\n[]\n${step(-1, 'X')}${step(1.5, 'X')}{"step_index":2}\n`,
  )
  const kept = [{ role: 'user', ts: null, parts: [{ kind: 'text', text: 'kept' }] }]
  expect(parser.snapshot()).toEqual(kept)
  expect(parser.snapshot(next.slice(0, 30))).toEqual(kept)
  expect(parser.snapshot(next.trimEnd())).toHaveLength(2)
  // The line given to snapshot follows the same rule as a written one: step 0 pushes out step 3,
  // but only in this answer, as the next check shows.
  expect(parser.snapshot(step(0, 'USER_INPUT', { content: 'again' }))).toHaveLength(1)
  expect(parser.snapshot()).toEqual(kept)
})

/**
 * The closing tag inside the sentence must not end the request. Of the two newlines after the
 * opening tag, only one is removed.
 */
const request = '<USER_REQUEST>\n\nWhat does </USER_REQUEST> mean?\n</USER_REQUEST>'
const words = '\nWhat does </USER_REQUEST> mean?'
// The wrapper goes only if it starts the content and its end is followed by nothing or by another
// tagged block on a new line. Otherwise the content stays whole.
test.each([
  [request, words],
  [`${request}\n<ADDITIONAL_METADATA>\nThe time is…\n</ADDITIONAL_METADATA>`, words],
  [`${request}\n<USER_SETTINGS_CHANGE>x`, words],
  [`${request} and more`, `${request} and more`],
  [' <USER_REQUEST>a</USER_REQUEST>', ' <USER_REQUEST>a</USER_REQUEST>'],
  ['<USER_REQUEST>a', '<USER_REQUEST>a'],
])('the words of %j', (content, text) => {
  expect(agyUserText(content)).toBe(text)
})

test('the times above an output go, the same words further down stay', () => {
  expect(agyResultText('Created At: 1\r\nCompleted At: 2\nok\nCreated At: 3\n')).toBe('ok\nCreated At: 3\n')
})

test("a call is summed up by the agent's own words first", () => {
  // A blank string and a number are passed over, Path wins over Query although it comes later, and
  // its spaces stay.
  expect(callSummary('view', { Query: 'q', CommandLine: ' ', toolSummary: 3, Path: ' a ' })).toBe(' a ')
  // The agent's own summary goes before the path and is cut from 130 to 120 characters.
  expect(callSummary('view', { toolSummary: 'y'.repeat(130), Path: 'p' })).toBe('y'.repeat(120))
  expect(callSummary('view', { Lines: 'x' })).toBe('view')
})
