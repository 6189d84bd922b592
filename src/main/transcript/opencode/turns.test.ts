/*
 * Feeds hand-built OpenCode messages through the conversion to chat turns, the recognition of
 * skill prompts and the reading of model and context, and compares the results with literal
 * expectations. The small builders at the top make raw records, and `shownMessage` turns them into
 * the input that `opencodeTurns` and `opencodeMeta` take. Times are offsets in seconds from one
 * fixed start, and the same number makes the message id, so the picture and output references
 * expected below follow from the offsets. Many comparisons are strict, so a key that is present
 * but undefined fails them.
 */
import { expect, test } from 'vitest'
import type { ToolPart } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { opencodeMeta } from './metadata'
import { type ShownMessage, shownMessage } from './shown-message'
import { opencodeSkillInvocation } from './skill-prompt'
import { opencodeTurns } from './turns'

const START = Date.parse('2026-03-01T10:00:00Z')
const ms = (seconds: number) => START + seconds * 1000
const iso = (seconds: number) => new Date(ms(seconds)).toISOString()

/** A message created at so many seconds; the time is also its id. */
function message(seconds: number, data: JsonRecord, ...parts: JsonRecord[]): ShownMessage {
  // `data` is spread last, so a `time` in it replaces the default object as a whole. A test can
  // thus leave out `created` altogether, and one that sets `completed` must give `created` again,
  // as `stopped` does.
  return shownMessage({
    id: `msg_${seconds}`,
    data: { time: { created: ms(seconds) }, ...data },
    parts,
  })
}
const text = (words: string, more: JsonRecord = {}) => ({ type: 'text', text: words, ...more })
const asked = (seconds: number, words: string) => message(seconds, { role: 'user' }, text(words))
const step = (seconds: number, data: JsonRecord, ...parts: JsonRecord[]) =>
  message(seconds, { role: 'assistant', ...data }, ...parts)
const stopped = (created: number, completed: number) => ({
  finish: 'stop',
  time: { created: ms(created), completed: ms(completed) },
})
/**
 * Without `mime` the media type has to come from the data URL. When both are given `mime` wins,
 * which the WebP case further down relies on, as its URL still says PNG.
 */
const picture = (data: string, mime?: string) => ({
  type: 'file',
  url: `data:image/png;base64,${data}`,
  mime,
})

// Labels in the text are replaced by the path of their attachment, quoted where it holds a space.
// The third has an empty path, so its label stays. The picture whose mention opens the text gets
// no part of its own, yet it still counts: the other two keep the references 1 and 2.
test('a picture that was pasted by its path stands there as it was sent', () => {
  const pasted = (name: string, path: string) => ({
    ...picture('AAAA'),
    source: { type: 'file', path, text: { value: name } },
  })
  const turns = opencodeTurns([
    message(
      0,
      { role: 'user' },
      text('[Image 1] and [Image 2] [Image 3]'),
      pasted('[Image 1]', '/home/a b.png'),
      pasted('[Image 2]', '/home/c.png'),
      pasted('[Image 3]', ''),
    ),
  ])
  const shown = (ref: string) => ({ kind: 'image', media_type: 'image/png', ref })
  expect(turns[0]!.parts).toEqual([
    // The chat shows only what a message begins with, and its own attachments, by their paths.
    shown('opencode:msg_0:1'),
    shown('opencode:msg_0:2'),
    { kind: 'text', text: '@"/home/a b.png" and @/home/c.png [Image 3]' },
  ])
})

// The finish `tool-calls` keeps a turn open and `stop` closes it, so the step at 6 begins another
// turn, without `done`. The duration is 5000 ms because it runs from the question at 0 to the
// completion at 5, not from the first step at 1. Synthetic text and `step-start` leave no part,
// and the picture comes before the text although it is stored after it.
test('steps that call tools and the one that answers make one turn, timed from the question', () => {
  const messages = [
    message(
      0,
      { role: 'user' },
      text('Note to the agent', { synthetic: true }),
      text('Look'),
      picture('AAAA'),
    ),
    step(
      1,
      { finish: 'tool-calls' },
      { type: 'step-start' },
      { type: 'reasoning', text: 'Hm.' },
      { type: 'tool', tool: 'bash', state: { status: 'completed', input: { command: 'ls' }, output: 'a' } },
    ),
    step(3, stopped(3, 5), text('A file.')),
    step(6, {}, text('One more thing.')),
  ]
  const ls = { name: 'bash', summary: 'ls', input: '{\n  "command": "ls"\n}', output: 'a', state: 'ok' }
  expect(opencodeTurns(messages)).toStrictEqual([
    {
      role: 'user',
      ts: iso(0),
      parts: [
        { kind: 'image', media_type: 'image/png', ref: 'opencode:msg_0:0' },
        { kind: 'text', text: 'Look' },
      ],
    },
    {
      role: 'assistant',
      ts: iso(1),
      end_ts: iso(5),
      done: { at: iso(5), ms: 5000 },
      parts: [
        { kind: 'thinking', text: 'Hm.' },
        { kind: 'tool', ...ls },
        { kind: 'text', text: 'A file.', phase: 'final_answer' },
      ],
    },
    { role: 'assistant', ts: iso(6), end_ts: iso(6), parts: [{ kind: 'text', text: 'One more thing.' }] },
  ])
  // The same messages give three turns when no second argument is passed.
  expect(opencodeTurns(messages, 1)).toHaveLength(1)
})

// The marker and the summary step after it merge into one part with the user's role, the summary's
// texts joined by a line break. The step at 4 must not join the turn from before the compaction,
// though no question stands between them.
test('a compaction shows as its summary, after which a new turn begins', () => {
  const turns = opencodeTurns([
    asked(0, 'Go'),
    step(1, {}, text('Going')),
    message(2, { role: 'user' }, { type: 'compaction' }),
    step(3, { summary: true }, text('So far:'), text('nothing')),
    step(4, {}, text('Going on')),
  ])
  expect(turns.map(turn => [turn.role, turn.parts])).toEqual([
    ['user', [{ kind: 'text', text: 'Go' }]],
    ['assistant', [{ kind: 'text', text: 'Going' }]],
    ['user', [{ kind: 'compact', text: 'So far:\nnothing' }]],
    ['assistant', [{ kind: 'text', text: 'Going on' }]],
  ])
})

/**
 * The summary falls back to the tool's name when the input offers nothing better. An exit code of
 * 1 sets `error` but leaves the state `ok`, since the call itself completed. For a skill, `id`
 * goes before `name`.
 */
const toolCases: [what: string, part: JsonRecord, shown: Partial<ToolPart>][] = [
  [
    'a running call with what it printed so far',
    { tool: 'bash', state: { status: 'running', output: '', metadata: { output: 'half' } } },
    { name: 'bash', summary: 'bash', input: '{}', output: 'half', state: 'pending' },
  ],
  [
    'a command that failed by its exit code',
    { tool: 'bash', state: { status: 'completed', output: 'no', metadata: { exit: 1 } } },
    { name: 'bash', summary: 'bash', input: '{}', output: 'no', state: 'ok', error: true },
  ],
  [
    'a failed search',
    { tool: 'websearch', state: { status: 'error', input: { query: 'why' }, error: { message: 'Offline' } } },
    {
      name: 'websearch',
      summary: 'why',
      input: '{\n  "query": "why"\n}',
      output: 'Offline',
      state: 'error',
      error: true,
    },
  ],
  [
    'an edit, which names its file and the changes as those of other agents do',
    {
      tool: 'edit',
      state: {
        status: 'completed',
        input: { filePath: '/a.ts', oldString: 'a', newString: 'b' },
        output: '',
      },
    },
    {
      name: 'edit',
      summary: '/a.ts',
      input: JSON.stringify({ file_path: '/a.ts', old_string: 'a', new_string: 'b' }, null, 2),
      output: '',
      state: 'ok',
    },
  ],
  [
    'a skill',
    { tool: 'skill', state: { status: 'completed', input: { name: 'a<b', id: 'tidy' }, output: 'Do…' } },
    {
      name: 'skill',
      summary: 'tidy',
      input: '{\n  "name": "a<b",\n  "id": "tidy"\n}',
      output: 'Do…',
      state: 'ok',
      skill: { name: 'tidy', evidence: 'invocation', status: 'loaded' },
    },
  ],
  [
    'a call that the person refused',
    {
      tool: 'x',
      state: { status: 'error', error: 'The user rejected permission to use this specific tool call.' },
    },
    {
      name: 'x',
      summary: 'x',
      input: '{}',
      output: 'The user rejected permission to use this specific tool call.',
      state: 'error',
      error: true,
      refused: true,
    },
  ],
  ['a call without any state', { tool: 'x' }, { name: 'x', summary: 'x', input: '{}', output: '' }],
]
// Flags such as `error`, `refused` and `skill` have to be absent where a case doesn't list them,
// and so does `state` in the last case.
test.each(toolCases)('%s', (_, part, shown) => {
  const [turn] = opencodeTurns([step(0, {}, { type: 'tool', ...part })])
  expect(turn!.parts).toStrictEqual([{ kind: 'tool', ...shown }])
})

// The null, the SVG and the empty picture aren't counted, so the WebP in the second tool gets
// index 1, not 4. `image` in the store looks pictures up by this number, so both sides must skip
// the same ones. `output_ref` instead carries the index among all parts, which `toolOutput` uses.
test('pictures of tools are counted over the whole message, outputs are named by their part', () => {
  const tool = (output: string, ...attachments: unknown[]) => ({
    type: 'tool',
    tool: 'read',
    state: { output, attachments },
  })
  const shots = tool('', picture('AAAA'), null, picture('AAAA', 'image/svg+xml'), picture(''))
  const [turn] = opencodeTurns([step(0, {}, shots, tool('y'.repeat(5000), picture('BBBB', 'image/webp')))])
  expect(turn!.parts).toMatchObject([
    { images: [{ media_type: 'image/png', ref: 'opencode:msg_0:0' }] },
    {
      images: [{ media_type: 'image/webp', ref: 'opencode:msg_0:1' }],
      output_ref: 'msg_0:1',
      output_size: 5000,
    },
  ])
})

test.each([
  [{ name: 'APIError', data: { message: 'Overloaded' }, message: 'x' }, ['Error: Overloaded']],
  [{ type: 'unknown', message: 'Broke' }, ['Error: Broke']],
  [{ name: 'MessageAbortedError', data: { message: 'Stopped' } }, []],
  [{ name: 'APIError', data: { message: ' ' } }, []],
  ['odd', []],
])('the error %j shows as %j', (error, texts) => {
  // Flattening gives an empty list both for a turn without parts and for no turn at all, so the
  // silent errors pass either way.
  const parts = opencodeTurns([step(0, { error })]).flatMap(turn => turn.parts)
  expect(parts).toEqual(texts.map(words => ({ kind: 'text', text: words })))
})

// A string, a negative number and 1e300, which lies beyond what a `Date` can hold, each count as
// no time. The last step has a valid completion but nothing to measure from, so `done` lacks `ms`.
test('times that are none leave the turn without them', () => {
  const turns = opencodeTurns([
    message(0, { role: 'user', time: { created: '5' } }, text('Go')),
    step(0, { finish: 'stop', time: { created: -1, completed: 1e300 } }, text('Gone')),
    step(0, { finish: 'stop', time: { completed: ms(3) } }, text('Again')),
  ])
  expect(turns.map(({ parts, ...times }) => times)).toStrictEqual([
    { role: 'user', ts: null },
    { role: 'assistant', ts: null },
    { role: 'assistant', ts: null, end_ts: iso(3), done: { at: iso(3) } },
  ])
})

/**
 * `end` varies only the line breaks inside and after the footer; the two before it stay `\n`.
 */
const footer = (folder: string, end = '\n') =>
  `\n\nBase directory for this skill: ${folder}${end}` +
  `Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory.${end}${end}`
// The name is the folder's last segment, after either kind of slash. Capitals, a double hyphen or
// 65 letters make it invalid, and null then stands for the prompt coming back unchanged.
test.each([
  ['/skills/pdf-tools', 'merge a.pdf\nb.pdf', '/pdf-tools merge a.pdf\nb.pdf'],
  ['C:\\skills\\pdf-tools', '', '/pdf-tools'],
  ['/skills/Pdf-Tools', 'merge', null],
  ['/skills/pdf--tools', 'merge', null],
  [`/skills/${'a'.repeat(65)}`, 'merge', null],
])('a skill from %s with %j', (folder, typed, shown) => {
  for (const end of ['\n', '\r\n']) {
    // The earlier footer names a valid skill, so taking the first footer instead of the last would
    // fail here, as would falling back to it when the last name is invalid.
    const prompt = `# Skill${footer('/not/this-one')}Do it.${footer(folder, end)}${typed}`
    expect(opencodeSkillInvocation(prompt)).toBe(shown ?? prompt)
  }
})

test('a footer that is cut short is none', () => {
  const whole = `# Skill${footer('/skills/tidy')}now`
  // The unfinished second footer counts as typed text, and the complete one before it still gives
  // the name.
  expect(opencodeSkillInvocation(`${whole}\n\nBase directory for this skill: /skills/x`)).toMatch(
    /^\/tidy now/,
  )
  expect(opencodeSkillInvocation('Base directory for this skill: /a')).toBe(
    'Base directory for this skill: /a',
  )
})

// The context is 10 + 5 + 100 = 115: the negative count and the string add nothing. The blank
// model, the summary step and the user's message don't displace the values from the step at 1.
test('model and context come from the latest answers that tell them', () => {
  const tokens = { input: 10, output: 5, reasoning: -1, cache: { read: 100, write: 'x' } }
  const messages = [
    step(0, { modelID: 'old', tokens: { input: 1 } }),
    step(1, { modelID: 'new', tokens }),
    step(2, { modelID: ' ' }),
    step(3, { summary: true, modelID: 'small', tokens: { input: 9 } }),
    message(4, { role: 'user', modelID: 'other' }),
  ]
  const meta = { model: 'new', effort: null, context: { used: 115, window: null } }
  expect(opencodeMeta(messages)).toEqual(meta)
  // A step whose counts are all zero must not reset the context to 0.
  const begun = step(5, { modelID: 'new', tokens: { input: 0, output: 0 } })
  expect(opencodeMeta([...messages, begun])).toEqual(meta)
  expect(opencodeMeta(messages, 1)).toEqual({
    model: 'old',
    effort: null,
    context: { used: 1, window: null },
  })
  // An empty `tokens` object is enough for a result with a null model, whereas the messages from
  // the third on, with a blank model and no tokens outside the summary, give null.
  expect(opencodeMeta([step(0, { tokens: {} })])).toEqual({ model: null, effort: null })
  expect(opencodeMeta(messages.slice(2))).toBeNull()
})
