/*
 * Checks how the content of a driven record is split into the person's own blocks and the
 * wrapper's notes, and how a single task report is read. The helpers build the content block by
 * block, because a replayed history is recognised by whole blocks and not by a search within one
 * text. own lists the texts still left to the person, while prompt also gives the notices gathered
 * from the dropped blocks.
 */
import { describe, expect, test } from 'vitest'
import { blockText } from './blocks'
import { tamlinPrompt } from './tamlin'
import { tamlinTaskReport } from './tamlin-reports'

const driven = { type: 'user', entrypoint: 'sdk-ts' }
/**
 * Has to equal one of the known instructions word for word, apart from whitespace around it, or no
 * replay is recognised.
 */
const INSTRUCTION =
  'The above is the conversation history so far, provided as context. Respond as the assistant to the user message below only. Never emit "USER:" or "ASSISTANT:" labels or continue the transcript.'

const prompt = (...texts: string[]) =>
  tamlinPrompt(
    driven,
    texts.map(text => ({ type: 'text', text })),
  )
/** The texts that are left as the person's own. */
const own = (...texts: string[]) =>
  prompt(...texts)
    .own.map(blockText)
    .filter(text => text !== undefined)

const report = (id: string, result = 'done', fields = 'status:completed duration:3s') =>
  `task completion name:${id} id:${id} ${fields}\nresult:"${result}"\nnext:Use task_send({ to: "${id}", message: "..." }) to continue.`

test('a record that no program drives passes as it is', () => {
  // In a driven record the first text would be the header of a host tool result; here it has to
  // stay an ordinary block.
  const content = [{ type: 'text', text: 'Tool result (Bash, id=a):\n' }, 5]
  expect(tamlinPrompt({ type: 'user', entrypoint: 'cli' }, content)).toEqual({
    sdk: false,
    hosts: [],
    own: content,
    notices: [],
  })
})

const history = ['<conversation_history>\n', 'USER: hi', '\n</conversation_history>']
const recovered = ['<recovered_tool_results>\n', 'x', '\n</recovered_tool_results>']
// Unless the instruction is the very first block, it ends a replay only directly behind the
// history's closing block, or behind recovered results that follow that block. The instruction
// quoted at index 1 has the opener before it, so the one at index 4 counts. Where no such end is
// found, nothing is dropped as replayed.
test.each([
  ['a whole replay', [...history, INSTRUCTION, 'go'], ['go']],
  ['a replay with recovered results', [...history, ...recovered, INSTRUCTION, 'go'], ['go']],
  ['the instruction alone', [INSTRUCTION, 'go'], ['go']],
  [
    'a replay that quotes the instruction',
    ['<conversation_history>\n', INSTRUCTION, ...history.slice(1), INSTRUCTION, 'go'],
    ['go'],
  ],
  ['an instruction that no history comes before', ['go', INSTRUCTION], ['go', INSTRUCTION]],
  [
    'a history that does not end',
    [...history.slice(0, 2), INSTRUCTION],
    [...history.slice(0, 2), INSTRUCTION],
  ],
  ['a break between messages', ['a', '\n\n', 'b'], ['a', '', 'b']],
  [
    'the order to go on with a goal',
    [
      'Continue working toward the active thread goal.\n\n<untrusted_objective>\nx\n</untrusted_objective>\n',
      'go',
    ],
    ['go'],
  ],
])('%s', (_, texts, left) => {
  expect(own(...texts)).toEqual(left)
})

describe('notes of the wrapper', () => {
  const reminder = '<system-reminder>be brief</system-reminder>\n'
  const peer = '<peer_message from=" Backend ">\nready\n</peer_message>'
  const capped = '[…notification tail capped…]\nBuffered output overflowed; full output: /tmp/log'

  test('reports gather until another message comes between them', () => {
    const { notices, own } = prompt(
      reminder + report('st_1'),
      report('st_2'),
      peer,
      `${report('st_3')}\n\n${capped}`,
    )
    expect(own).toEqual([undefined, undefined, undefined, undefined])
    // st_1 and st_2 come from separate blocks yet share a notice, because a report joins the last
    // notice when that one holds tasks. The peer message in between makes st_3 open a new one.
    expect(notices).toMatchObject([
      { kind: 'task_result', tasks: [{ id: 'st_1' }, { id: 'st_2' }] },
      { kind: 'notice', text: 'ready', source: 'peer:Backend' },
      { kind: 'task_result', tasks: [{ id: 'st_3' }] },
    ])
  })

  test.each([
    ['a reminder before words', `${reminder}please look`],
    ['a tag that is not the wrapper’s', '<div>x</div>'],
    ['a truncation line that nothing was cut from', capped],
  ])('%s is kept whole', (_, text) => {
    expect(own(text)).toEqual([text])
  })

  test('a tag of its own kind is dropped', () => {
    expect(own('<qev-note-2 at="1">x</qev-note-2>')).toEqual([])
  })
})

describe('a task report', () => {
  test('tells how the task went', () => {
    // The fallback model wins over the one in parentheses, and 1k is no plain number, so
    // tool_calls becomes null.
    const fields =
      'agent:explore(small-1) fallback:small-1->big-2 status:canceled duration:1h 2m 3.5s tokens:1200 tools:1k'
    // Name and id are equal here, so the agent becomes the title. The length stops before the
    // blank line and leaves the rest unread.
    expect(tamlinTaskReport(`${report('st_a', 'a "quoted"\nanswer', fields)}\n\nrest`)).toEqual({
      task: {
        id: 'st_a',
        title: 'explore',
        agent: 'explore',
        model: 'big-2',
        status: 'cancelled',
        duration_ms: 3_723_500,
        turns: null,
        tool_calls: null,
        tokens: 1200,
        result: 'a "quoted"\nanswer',
      },
      length: report('st_a', 'a "quoted"\nanswer', fields).length,
    })
  })

  test('may lack its last lines, but not its closing quote', () => {
    const head = 'task completion (resumed turn) name:scan id:st_a status:lost duration:?\nresult:"'
    expect(tamlinTaskReport(`${head}half "an" answer"`)?.task).toMatchObject({
      title: 'scan',
      status: 'failed',
      duration_ms: null,
      result: 'half "an" answer',
    })
    // The quote at the end is the opening one, so no answer was ever closed.
    expect(tamlinTaskReport(head)).toBeNull()
    expect(tamlinTaskReport(`${head}half`)).toBeNull()
  })

  test('holds the beginning of a long answer', () => {
    // One character more than is kept, so the answer is cut and marked as cut.
    const { task } = tamlinTaskReport(report('st_a', 'x'.repeat(16_001)))!
    expect([task.result.length, task.result_cut]).toEqual([16_000, true])
  })
})
