/*
 * Feeds hand-written rollout lines to the transcript parser and compares the turns that come out.
 * Small builders make one JSON line per record, and a one-shot helper joins and reads them. Tests
 * that look at the state between two writes create a parser and call write and snapshot
 * themselves. Times are offsets in milliseconds from one fixed moment, so a record's number can be
 * compared directly with the expected time. The order of the lines matters, because the parser
 * pairs messages, opens calls and ends turns as records arrive.
 */
import { expect, test } from 'vitest'
import type { ToolPart } from '../../../shared/conversation/turns'
import { createCodexTranscriptParser, parseCodexTranscript } from './parser'

/** The time of a record, in milliseconds after ten o'clock. */
const at = (ms: number) => new Date(Date.UTC(2026, 2, 1, 10) + ms).toISOString()
const line = (type: string, ms: number, payload: object) =>
  `${JSON.stringify({ timestamp: at(ms), type, payload })}\n`
/**
 * The outer type names the kind of record, the type inside the payload names what happened; the
 * parser chooses by the first and then by the second.
 */
const event = (ms: number, type: string, fields: object = {}) => line('event_msg', ms, { type, ...fields })
const item = (ms: number, type: string, fields: object = {}) => line('response_item', ms, { type, ...fields })
const said = (ms: number, role: string, text: string, fields: object = {}) =>
  item(ms, 'message', {
    role,
    content: [{ type: `${role === 'user' ? 'in' : 'out'}put_text`, text }],
    ...fields,
  })

const parse = (...lines: string[]) => parseCodexTranscript(lines.join(''))
/**
 * Leaves the phase key out when there is none, because toStrictEqual tells a missing key from one
 * that is undefined.
 */
const text = (words: string, phase?: string) => ({ kind: 'text', text: words, ...(phase && { phase }) })

test('a task from its prompt to its end', () => {
  // With 4,001 characters the output is just long enough to be trimmed: 4,000 characters and a
  // note remain, while output_size still gives the full 4,001.
  const long = 'x'.repeat(4_001)
  const turns = parse(
    line('session_meta', 0, { id: 'a', base_instructions: 'secret' }),
    said(1, 'user', '# AGENTS.md instructions for /a\n\n<INSTRUCTIONS>\nBe kind.\n</INSTRUCTIONS>'),
    event(2, 'task_started', { turn_id: 't1' }),
    said(10, 'user', 'Mend it'),
    event(12, 'user_message', { message: 'Mend it', kind: 'plain' }),
    item(20, 'reasoning', { summary: [{ type: 'summary_text', text: 'Hm.' }], encrypted_content: 'zz' }),
    event(30, 'agent_message', { message: 'I look.' }),
    said(31, 'assistant', 'I look.', { phase: 'commentary' }),
    item(40, 'function_call', { name: 'exec_command', arguments: '{"cmd":"make","yield":1}', call_id: 'c1' }),
    item(50, 'function_call_output', { call_id: 'c1', output: long }),
    said(60, 'assistant', 'Done.  ', { phase: 'final_answer' }),
    event(70, 'agent_message', { message: 'Done.', phase: 'odd' }),
    event(80, 'token_count', { info: null }),
    event(500, 'task_complete', { turn_id: 't1', duration_ms: 498 }),
  )
  // The agent's turn starts at 2, when the task started, and not at 20, when its first reasoning
  // was logged. The strict comparison also proves that the answered call has no state key left.
  expect(turns).toStrictEqual([
    { role: 'user', ts: at(10), parts: [text('Mend it')] },
    {
      role: 'assistant',
      ts: at(2),
      end_ts: at(500),
      done: { at: at(500), ms: 498 },
      parts: [
        { kind: 'thinking', text: 'Hm.' },
        text('I look.', 'commentary'),
        {
          kind: 'tool',
          name: 'exec_command',
          summary: 'make',
          input: '{\n  "cmd": "make",\n  "yield": 1\n}',
          output: `${long.slice(1)}\n… trimmed`,
          output_ref: 'c1',
          output_size: 4_001,
          call_id: 'c1',
        },
        text('Done.', 'final_answer'),
      ],
    },
  ])
})

// Each row gives the records and the number of turns they make. The window includes its limit:
// 1,000 ms apart is one prompt, 1,001 ms is two. In the row with four records, each event uses up
// one of the two responses, so two prompts remain. In the picture row the image wrappers must drop
// out of the text, or it would differ from the event's text and count twice.
test.each([
  ['twice in one moment', [event(0, 'user_message', { message: 'a' }), said(1_000, 'user', 'a')], 1],
  ['again later', [event(0, 'user_message', { message: 'a' }), said(1_001, 'user', 'a')], 2],
  ['twice by the same record kind', [said(0, 'user', 'a'), said(0, 'user', 'a')], 2],
  [
    'twice, then both once more',
    [
      said(0, 'user', 'a'),
      said(1, 'user', 'a'),
      ...[2, 3].map(ms => event(ms, 'user_message', { message: 'a' })),
    ],
    2,
  ],
  ['of another kind', [event(0, 'user_message', { message: 'a', kind: 'environment_context' })], 0],
  [
    'with pictures',
    [
      item(0, 'message', {
        role: 'user',
        content: [
          { type: 'input_text', text: '<image name=[Image #1] path="/a b.png">' },
          { type: 'input_image', image_url: 'data:' },
          { type: 'input_text', text: '</image>' },
          { type: 'input_text', text: 'See [Image #1]' },
        ],
      }),
      event(5, 'user_message', { message: 'See [Image #1]' }),
    ],
    1,
  ],
])('a prompt logged %s', (_, lines, count) => {
  // Counting turns is enough here, because a user message that finds no twin opens a turn of its
  // own.
  expect(parse(...lines)).toHaveLength(count)
})

test('a twin leaves a finished turn finished, new work reopens it', () => {
  const parser = createCodexTranscriptParser()
  // The completion record names no duration, so the expected 100 ms match the span from the
  // message at 0 to the completion at 100.
  parser.write(said(0, 'assistant', 'Ready') + event(100, 'task_complete'))
  // This twin arrives after the turn has ended but within the pairing window. It must neither add
  // a part nor touch the done mark.
  parser.write(event(200, 'agent_message', { message: 'Ready' }))
  expect(parser.snapshot()[0]!.done).toEqual({ at: at(100), ms: 100 })
  // The text is new, so it goes through assistantTurn, which removes done and moves the end of the
  // same turn to 300.
  parser.write(said(300, 'assistant', 'And more'))
  expect(parser.snapshot()).toEqual([
    { role: 'assistant', ts: at(0), end_ts: at(300), parts: [text('Ready'), text('And more')] },
  ])
})

test('a review begins with its command, and shows its findings once', () => {
  // The person's block repeats the findings that the agent's message also carries. The expected
  // turns show them once, from the agent, with the review command in place of the block.
  const results =
    '<user_action>\n  <action>review</action>\n  <results>All is well.</results>\n</user_action>\n'
  // The inner task starts as "its" with "review" as its parent, yet the completion names "review".
  // The expected 4 ms show that this completion still ends the agent's turn.
  const review = (ms: number, target: object) => [
    event(ms, 'item_completed', { turn_id: 'review', item: { type: 'EnteredReviewMode', id: 'i', target } }),
    event(ms + 1, 'task_started', { turn_id: 'its', turn_attribution: { parent_turn_id: 'review' } }),
    said(ms + 2, 'user', results),
    said(ms + 3, 'assistant', 'All is well.'),
    event(ms + 4, 'task_complete', { turn_id: 'review', duration_ms: 4 }),
  ]
  const turns = parse(
    event(0, 'task_started', { turn_id: 'before' }),
    ...review(10, { type: 'uncommittedChanges' }),
    ...review(20, { type: 'custom', instructions: 'the last commit' }),
  )
  // The same answer appears in both reviews only 10 ms apart and stays in both, because both
  // records are responses and a twin must come from the other source.
  expect(turns.map(({ role, parts, done }) => [role, ...parts, done?.ms])).toEqual([
    ['user', text('/review'), undefined],
    ['assistant', text('All is well.'), 4],
    ['user', text('/review the last commit'), undefined],
    ['assistant', text('All is well.'), 4],
  ])
})

test('how a task ends', () => {
  // The spaces around the message are deliberate: the notice is trimmed, and the error event at 31
  // with the same words must not add a second one. "Another" at 32 does get its own notice.
  const failed = { error: { message: ' No quota ' } }
  // While "mine" runs, the completion of "other" at 5 must not end it. The abort at 10 does, and
  // the second abort at 11, without an id, must not add another interruption.
  const turns = parse(
    event(0, 'task_started', { turn_id: 'mine' }),
    said(1, 'assistant', 'One'),
    event(5, 'task_complete', { turn_id: 'other' }),
    event(10, 'turn_aborted', { turn_id: 'mine' }),
    event(11, 'turn_aborted'),
    said(20, 'assistant', 'Two'),
    event(30, 'task_complete', failed),
    event(31, 'error', { message: 'No quota' }),
    event(32, 'error', { message: 'Another' }),
  )
  // Neither of the agent's turns carries done, since one was interrupted and the other failed. The
  // second starts at its own message at 20, because the first task's start no longer applies.
  expect(turns).toStrictEqual([
    { role: 'assistant', ts: at(0), end_ts: at(10), parts: [text('One')] },
    { role: 'user', ts: at(10), parts: [text('[Request interrupted by user]')] },
    { role: 'assistant', ts: at(20), end_ts: at(30), parts: [text('Two')] },
    { role: 'user', ts: at(30), parts: [{ kind: 'notice', text: 'No quota', source: 'error' }] },
    { role: 'user', ts: at(32), parts: [{ kind: 'notice', text: 'Another', source: 'error' }] },
  ])
})

// Text on the analysis channel becomes thinking. A message to a recipient other than "all" is
// dropped, and so is one from a role that is neither user nor assistant.
test('messages that are no answer', () => {
  const turns = parse(
    said(0, 'assistant', 'I think', { channel: 'analysis' }),
    said(1, 'assistant', 'to a tool', { recipient: 'functions.exec' }),
    said(2, 'assistant', 'to all', { recipient: 'all' }),
    said(3, 'developer', 'hidden'),
  )
  expect(turns[0]!.parts).toEqual([{ kind: 'thinking', text: 'I think' }, text('to all')])
})

test('calls wait for their own output', () => {
  const parser = createCodexTranscriptParser()
  // The three calls cover arguments that aren't JSON, raw input, and arguments that are already an
  // object. The last has no name and no id: it is shown as "tool" and never becomes pending, as no
  // output could be matched to it.
  parser.write(
    item(0, 'function_call', { name: 'a', arguments: 'not json', call_id: '1' }) +
      item(1, 'custom_tool_call', { name: 'b', input: 'raw', call_id: '2' }) +
      item(2, 'function_call', { arguments: { path: '/x' } }),
  )
  const tools = () => parser.snapshot()[0]!.parts as ToolPart[]
  expect(tools().map(({ name, summary, input, state }) => [name, summary, input, state])).toEqual([
    ['a', 'a', 'not json', 'pending'],
    ['b', 'b', 'raw', 'pending'],
    ['tool', '/x', '{\n  "path": "/x"\n}', undefined],
  ])

  // The picture block adds no text, and the exit code in the remaining text is what marks the call
  // as failed.
  const output = [{ type: 'input_text', text: 'Exit code: 2' }, { type: 'input_image' }]
  parser.write(item(9, 'custom_tool_call_output', { call_id: '2', output }))
  parser.write(item(10, 'custom_tool_call_output', { call_id: '2', output: 'a second time' }))
  parser.write(item(11, 'function_call_output', { call_id: 'unknown', output: 'lost' }))
  expect(tools().map(tool => [tool.output, tool.state, tool.error])).toEqual([
    ['', 'pending', undefined],
    ['Exit code: 2', undefined, true],
    ['', undefined, undefined],
  ])
  // The repeated output at 10 finds its call already closed, and the one at 11 names an unknown
  // call. Both return before the turn is touched, so its end stays at 9.
  expect(parser.snapshot()[0]!.end_ts).toBe(at(9))
})

test('skills: selected, read by a call, read by a finished command', () => {
  const path = '/s/draw/SKILL.md'
  const selected = `<skill>\n<name>draw</name>\n<path>${path}</path>\nDraw well.\n</skill>`
  // The same skill stands before and after the typed words. The prompt must keep just those words,
  // and the skill must appear once.
  const content = [selected, 'Draw a cat', selected].map(words => ({ type: 'input_text', text: words }))
  // A finished command with one file read and one search; the search names no skill and must be
  // passed over.
  const read = (id: string, file: string, code: number) => ({
    item: {
      id,
      type: 'CommandExecution',
      status: 'completed',
      exit_code: code,
      parsed_cmd: [{ type: 'read', path: file }, { type: 'search' }],
    },
  })
  const turns = parse(
    item(0, 'message', { role: 'user', content }),
    item(1, 'function_call', { name: 'shell', arguments: '{"command":"cat /s/ink/SKILL.md"}', call_id: '1' }),
    event(2, 'item_completed', read('i1', '/s/ink/SKILL.md', 1)),
    event(3, 'item_completed', read('i2', '/s/pen/SKILL.md', 0)),
    event(4, 'item_completed', read('i2', '/s/pen/SKILL.md', 0)),
  )
  const skill = (name: string, status: string) => ({
    name,
    path: `/s/${name}/SKILL.md`,
    evidence: 'instructions',
    status,
  })
  // The ink call never gets an output record, so its "failed" comes from the finished command's
  // exit code 1. Item i2 is logged twice but gives one pen skill.
  expect(turns.map(turn => turn.parts)).toEqual([
    [text('Draw a cat')],
    [
      { kind: 'skill', skill: skill('draw', 'loaded') },
      expect.objectContaining({ kind: 'tool', skill: skill('ink', 'failed') }),
      { kind: 'skill', skill: skill('pen', 'loaded') },
    ],
  ])
})

test('a command that the person refused, alone and in one of several scripts', () => {
  const script = (cmd: string) => `text(await tools.exec_command({"cmd":"${cmd}"}))`
  // The first declined item has the id of its call. The later one has "exec-1", which is the id of
  // neither open script; what it shares with call 2 is the command "rm b".
  const declined = (id: string, cmd: string) => ({
    item: { id, type: 'CommandExecution', status: 'declined', command: ['/bin/sh', '-lc', cmd] },
  })
  const [turn] = parse(
    item(0, 'function_call', { name: 'shell', arguments: '{"command":"rm a"}', call_id: '1' }),
    event(1, 'item_completed', declined('1', 'rm a')),
    item(2, 'function_call_output', { call_id: '1', output: 'aborted by user after 1.0s' }),
    item(3, 'custom_tool_call', { name: 'exec', input: script('rm b'), call_id: '2' }),
    item(4, 'custom_tool_call', { name: 'exec', input: script('ls'), call_id: '3' }),
    event(5, 'item_completed', declined('exec-1', 'rm b')),
    item(6, 'custom_tool_call_output', { call_id: '2', output: 'aborted by user after 1.0s' }),
    item(7, 'custom_tool_call_output', { call_id: '3', output: 'a' }),
  )
  // The error and refused marks are listed for all three calls, so a refusal that spilled over to
  // the "ls" script would show.
  const refused = (turn!.parts as ToolPart[]).map(part => [part.summary, part.error, part.refused])
  expect(refused).toEqual([
    ['rm a', true, true],
    ['rm b', true, true],
    ['ls', undefined, undefined],
  ])
})

test('a script that only applies a patch is an edit, also when the person refuses it', () => {
  const patch = '*** Begin Patch\n*** Add File: a.ts\n+a\n*** End Patch'
  // The patch is a JSON string inside the script, with its line breaks escaped. The expected input
  // is the decoded patch, not the script around it.
  const input = `text(await tools.apply_patch(${JSON.stringify(patch)}))`
  const [turn] = parse(
    item(0, 'custom_tool_call', { name: 'exec', input, call_id: '1' }),
    item(1, 'custom_tool_call_output', { call_id: '1', output: 'Script completed' }),
    item(2, 'custom_tool_call', { name: 'exec', input, call_id: '2' }),
    item(3, 'custom_tool_call_output', { call_id: '2', output: 'aborted by user after 1.0s' }),
  )
  const edit = { name: 'apply_patch', summary: 'a.ts', input: patch }
  expect(turn!.parts).toMatchObject([edit, { ...edit, error: true, refused: true }])
  // toMatchObject ignores extra keys, so the completed edit needs its own check that it wasn't
  // marked as refused.
  expect(turn!.parts[0]).not.toHaveProperty('refused')
})

test('damaged records are passed over; an unfinished last line shows without being kept', () => {
  const parser = createCodexTranscriptParser()
  const call = item(2, 'function_call', { name: 'ls', call_id: 'c' })
  const answer = item(3, 'function_call_output', { call_id: 'c', output: 'files' })
  const odd = [{ type: 'message', role: 'user', content: 7 }, { type: 'reasoning', summary: 'x' }, null, [1]]
  // A cut-off line, a blank one and valid JSON of the wrong shape stand before a good call, which
  // must still be read. The reasoning with a plain string as its summary also counts, which makes
  // two parts in all.
  parser.write(
    `${call.slice(0, 40)}\n\n7\n[]\n{}\n${odd.map(payload => line('response_item', 1, payload!)).join('')}${call}`,
  )
  const kept = parser.snapshot()
  expect(kept.flatMap(turn => turn.parts)).toHaveLength(2)

  // Cut inside its JSON, the pending line changes nothing. Whole but without its line break, it
  // shows in that one snapshot. The next snapshot must be as before, and writing the line must
  // still find the call open.
  expect(parser.snapshot(answer.slice(0, -20))).toEqual(kept)
  expect(parser.snapshot(answer.trimEnd())[0]!.parts[1]).toMatchObject({ output: 'files' })
  expect(parser.snapshot()).toEqual(kept)
  parser.write(answer)
  expect(parser.snapshot()[0]!.parts[1]).toMatchObject({ output: 'files' })
})

test('what the agent asks while it works on, a plan, a command of the person and a summary', () => {
  // The tool's name also serves as the call id, so the output record below can refer to it by
  // name.
  const call = (name: string, args: object) =>
    item(1, 'function_call', { name, arguments: JSON.stringify(args), call_id: name })
  const questions = [{ title: 'Which colour?', options: ['Blue', 'Red'] }, { title: 'Why?' }]
  const ran = (output: string) =>
    `<user_shell_command>\n<command>\nls -a\n</command>\n<result>\nExit code: 0\nDuration: 1 seconds\nOutput:\n${output}\n</result>\n</user_shell_command>`
  // The metadata stands beside the payload and not in it, so the finished line is parsed again and
  // extended at the top level.
  const summary = JSON.parse(said(5, 'assistant', 'We mended it.'))
  const turns = parse(
    said(0, 'user', ran('a\nb')),
    call('request_user_input_async', { questions }),
    item(2, 'function_call_output', { call_id: 'request_user_input_async', output: '{"accepted":true}' }),
    call('send_message_to_user_async', { message: 'It waits.' }),
    said(4, 'assistant', 'So:\n<proposed_plan>\n1. Look\n</proposed_plan>'),
    `${JSON.stringify({ ...summary, metadata: { compaction_output: true } })}\n`,
    said(6, 'user', ran('')),
  )
  // The question and the message read as the agent's own text, and the output {"accepted":true}
  // shows nowhere. The summary becomes a compact part in a user turn although its role is
  // assistant. A command with empty output has no stdout.
  expect(turns.map(({ role, parts }) => [role, ...parts])).toEqual([
    ['user', { kind: 'shell', command: 'ls -a', stdout: 'a\nb' }],
    ['assistant', text('Which colour?\n\n- Blue\n- Red\n\nWhy?'), text('It waits.'), text('So:\n1. Look\n')],
    ['user', { kind: 'compact', text: 'We mended it.' }],
    ['user', { kind: 'shell', command: 'ls -a' }],
  ])
})
