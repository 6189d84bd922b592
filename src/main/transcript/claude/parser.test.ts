/*
 * Checks the Claude transcript parser from the outside, by comparing the turns it yields for given
 * records. Small builders make the records, which are written as JSON lines and parsed as a whole;
 * where only the order and kind of what is shown matter, each turn is reduced to one line of text.
 * A longer conversation from a fixture serves the tests of a full reading and of a file that
 * grows. The builders keep no state, so each test starts from a new parser.
 */
import { readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import type { ToolPart } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { createClaudeTranscriptParser, parseClaudeTranscript } from './parser'

const conversation = readFileSync(new URL('./conversation.fixture.jsonl', import.meta.url), 'utf8')

/**
 * Each record ends in a line feed, so the results can be joined with further text. JSON.stringify
 * leaves out fields that are undefined, and some builders rely on that to remove a field.
 */
const lines = (...records: object[]) => records.map(record => `${JSON.stringify(record)}\n`).join('')
const turnsOf = (...records: object[]) => parseClaudeTranscript(lines(...records))

/** A time some milliseconds after the test conversation began. */
const at = (ms: number) => new Date(Date.UTC(2026, 2, 1) + ms).toISOString()

/**
 * The permission mode is what marks a prompt as typed by a person. The same text without it may be
 * read as something the agent program noted, as the shell escape test shows.
 */
const said = (content: unknown, more: JsonRecord = {}) => ({
  type: 'user',
  permissionMode: 'default',
  message: { role: 'user', content },
  ...more,
})
/**
 * Like a typed prompt but without the permission mode, for what the agent program writes in the
 * person's role.
 */
const noted = (content: string, more: JsonRecord = {}) => ({
  type: 'user',
  message: { role: 'user', content },
  ...more,
})
/**
 * The stop reason decides what comes next: 'tool_use' leaves the agent at work, 'end_turn'
 * completes the answer, and null leaves it open so that a following answer may join it. There is
 * no message id, so a completed answer made here can't be continued.
 */
const answered = (stop_reason: string | null, ...content: object[]) => ({
  type: 'assistant',
  message: { role: 'assistant', content, stop_reason },
})
const words = (text: string) => ({ type: 'text', text })
const call = (id: unknown, name = 'Bash', input: object = { command: 'ls' }) => ({
  type: 'tool_use',
  id,
  name,
  input,
})
/**
 * The undefined permission mode is spread over the default one and vanishes when the record is
 * written. Further fields given here land in the result block; those that belong to the record
 * itself are spread around the call by the tests.
 */
const result = (id: unknown, content: unknown, more: JsonRecord = {}) =>
  said([{ type: 'tool_result', tool_use_id: id, content, ...more }], { permissionMode: undefined })

/** A part of an answer that is written in several records. */
const part = (id: string, content: object, more: object = {}) => ({
  type: 'assistant',
  message: { role: 'assistant', id, content: [content], stop_reason: 'end_turn', ...more },
})

/** Each turn as one line, for tests about what is shown where. */
const outline = (...records: object[]) =>
  turnsOf(...records).map(({ role, parts }) =>
    [
      role === 'user' ? '>' : '<',
      ...parts.map(part => {
        // Titles of several tasks are joined by commas.
        if (part.kind === 'task_result') return `task_result ${part.tasks.map(task => task.title).join()}`
        if (part.kind === 'tool') return `tool ${part.name}`
        // Parts without a text show their kind alone, so a command followed by its skill reads '>
        // | text /review-pr 12 | skill'.
        return 'text' in part ? `${part.kind} ${part.text}` : part.kind
      }),
    ].join(' | '),
  )

// No answer follows the refusal, so the end can only come from the result's own time: the turn
// starts at 0 and ends 25 seconds later.
test('a turn that ends with a refused call lasts until then', () => {
  const [, answer] = turnsOf(
    said('Tidy up'),
    { ...answered('tool_use', call('a')), timestamp: at(0) },
    { ...result('a', 'Refused', { is_error: true }), timestamp: at(25_000) },
  )
  expect(answer).toMatchObject({ ts: at(0), end_ts: at(25_000) })
})

test('a call that the person refused is told from one that they stopped, and one that says so itself', () => {
  const refusal = { toolDenialKind: 'user-rejected' }
  // The denial kind stands on the record, beside the message, where a tool's output can't reach.
  const refused = { ...result('a', 'Refused', { is_error: true }), ...refusal }
  // Here the same field is only text in the tool's output, so the call counts as an ordinary
  // error.
  const pretended = result('b', JSON.stringify(refusal), { is_error: true })
  // This record keeps the denial kind from the one spread first and adds how the call ended. Both
  // signs are present, and the stop has to win over the refusal.
  const stopped = {
    ...refused,
    ...result('c', 'Refused', { is_error: true }),
    toolCallEnded: 'stopped_during_run',
  }
  const calls = answered('tool_use', call('a'), call('b'), call('c'))
  const [, answer] = turnsOf(said('Tidy up'), calls, refused, pretended, stopped)
  expect(answer!.parts).toMatchObject([{ refused: true }, { error: true }, { stopped: true }])
  // toMatchObject ignores extra fields, so a part marked both stopped and refused would pass the
  // check above. This one looks at whether the field is there at all.
  expect(answer!.parts.map(part => 'refused' in part)).toEqual([true, false, false])
})

describe('what the person said in answer to a call', () => {
  // Runs one call of the given tool with one result and returns what the part holds as the
  // person's words. The extra fields go on the record, not into the result block.
  const told = (tool: string, output: string, more: object, failed = true) => {
    const answer = { ...result('a', output, { is_error: failed }), ...more }
    const [, turn] = turnsOf(said('Tidy up'), answered('tool_use', call('a', tool)), answer)
    return (turn!.parts[0] as ToolPart).told
  }
  const WORDS = 'First the server,\nthen the tests'
  const REFUSAL = `The user doesn't want to proceed with this tool use. To tell you how, the user said:\n${WORDS}`

  test('is what the agent program notes, never what a tool says', () => {
    // The refusal text is the same in the first two checks; only the field userFeedback on the
    // record makes the difference. Without it, a tool could put words into the person's mouth by
    // printing the refusal text or a JSON object with that field.
    expect(told('Bash', REFUSAL, { userFeedback: WORDS })).toBe(WORDS)
    expect(told('mcp__notes__read', REFUSAL, { toolUseResult: `Error: ${REFUSAL}` })).toBeUndefined()
    expect(told('mcp__notes__read', JSON.stringify({ userFeedback: WORDS }), {}, false)).toBeUndefined()
  })

  test('is known for plans in records of older versions, too', () => {
    // For this tool the words are taken from the refusal text itself, since no userFeedback is
    // given. They span two lines, and both must survive. An approval carries no words and leaves
    // the field undefined.
    expect(told('ExitPlanMode', REFUSAL, {})).toBe(WORDS)
    expect(told('ExitPlanMode', 'The user approved the plan.', {}, false)).toBeUndefined()
  })

  // A single answer stands bare, with its quotes and comma untouched. Two answers are each led by
  // the header of their question, not by its full wording, and stand on lines of their own. No
  // answers at all give undefined rather than an empty string.
  test.each([
    [{ 'Which colour?': 'Brown, as "tea"' }, 'Brown, as "tea"'],
    [{ 'Which colour?': 'Red', 'Which pages?': 'Start, Cart' }, 'Colour: Red\nPages: Start, Cart'],
    [{}, undefined],
  ])('holds the answers to its questions: %j', (answers, words) => {
    const questions = [
      { question: 'Which colour?', header: 'Colour' },
      { question: 'Which pages?', header: 'Pages' },
    ]
    expect(told('AskUserQuestion', 'Answered', { toolUseResult: { questions, answers } }, false)).toBe(words)
  })
})

test('a conversation reads as its turns', () => {
  // The last digit is missing on purpose of the references below, which add it to name a record.
  // So '2:1' at the end means block 1 of the record ending in 2, and '6:0:2' means item 2 within
  // the tool result that is block 0 of the record ending in 6.
  const uuid = '0a1b2c3d-0000-4000-8000-00000000000'
  expect(parseClaudeTranscript(conversation)).toEqual([
    {
      role: 'user',
      ts: '2026-03-01T10:00:00.000Z',
      parts: [
        // Declared as PNG, but the bytes are a JPEG's.
        { kind: 'image', media_type: 'image/jpeg', ref: `${uuid}2:1` },
        { kind: 'text', text: 'Why is the page blank?\nTypeError: x is null' },
      ],
    },
    {
      role: 'assistant',
      ts: '2026-03-01T10:00:02.000Z',
      end_ts: '2026-03-01T10:00:12.000Z',
      done: { at: '2026-03-01T10:00:12.100Z', ms: 12000 },
      recap: 'Fixed the blank page.',
      parts: [
        { kind: 'thinking', text: 'Look at the entry point first.' },
        { kind: 'text', text: "I'll read the entry point." },
        {
          kind: 'tool',
          name: 'Read',
          summary: '/site/main.ts',
          input: '{\n  "file_path": "/site/main.ts"\n}',
          output: 'render(x.page)',
          call_id: 'toolu_read',
          state: 'ok',
          images: [{ media_type: 'image/gif', ref: `${uuid}6:0:2` }],
        },
        {
          kind: 'tool',
          name: 'Bash',
          summary: 'Run the tests',
          input: '{\n  "command": "npm test",\n  "description": "Run the tests"\n}',
          output: '1 test failed',
          call_id: 'toolu_run',
          state: 'error',
          error: true,
        },
        expect.objectContaining({ name: 'Edit', summary: '/site/main.ts', state: 'ok' }),
        { kind: 'text', text: 'Fixed: the page no longer needs x.', phase: 'final_answer' },
      ],
    },
    {
      role: 'user',
      ts: '2026-03-01T10:06:00.000Z',
      parts: [{ kind: 'compact', text: 'The person reported a blank page; it is fixed.' }],
    },
  ])
})

describe('while the file grows', () => {
  // Each cut splits the text in three: whole lines that are written, an unfinished line that is
  // only previewed, and the rest, written last.
  test('every way to cut the transcript shows a beginning of it and ends at the same turns', () => {
    const whole = parseClaudeTranscript(conversation)
    for (let cut = 0; cut < conversation.length; cut += 97) {
      const parser = createClaudeTranscriptParser()
      // The position after the last line feed up to the cut, or 0 when there is none, as
      // lastIndexOf then gives -1. If the cut falls on a line feed, this is one past the cut and
      // the preview below is empty. The previewed line therefore lacks at least one character.
      const complete = conversation.lastIndexOf('\n', cut) + 1
      parser.write(conversation.slice(0, complete))
      const before = parser.snapshot()
      // An unfinished line must neither show nor disturb what was read before it.
      expect(parser.snapshot(conversation.slice(complete, cut))).toEqual(before)
      parser.write(conversation.slice(complete))
      expect(parser.snapshot()).toEqual(whole)
    }
  })

  test('a last line without its line feed shows at once and is not taken twice', () => {
    const parser = createClaudeTranscriptParser()
    parser.write(lines(said('go'), answered('tool_use', call('a'))))
    // Only the final line feed is trimmed. The preview thus holds one finished line, the result,
    // and one open line, the answer, and both must show.
    const last = lines(result('a', 'done'), answered(null, words('ready'))).trimEnd()
    const open = parser.snapshot()
    const preview = parser.snapshot(last)
    expect(preview[1]!.parts).toMatchObject([{ output: 'done', state: 'ok' }, { text: 'ready' }])
    // The preview had filled in the output of the waiting call. If it had worked on the parser's
    // own turns, that output would still be here, and the result would find no waiting call when
    // it is written for real.
    expect(parser.snapshot()).toEqual(open)
    parser.write(`${last}\n`)
    expect(parser.snapshot()).toEqual(preview)
  })

  test('records parsed by the caller count like their lines', () => {
    const parser = createClaudeTranscriptParser()
    // Takes the records past the splitting into lines and the JSON parsing, which must make no
    // difference to the turns.
    for (const line of conversation.trimEnd().split('\n')) parser.take(JSON.parse(line))
    expect(parser.snapshot()).toEqual(parseClaudeTranscript(conversation))
  })

  test('a snapshot belongs to its caller', () => {
    const parser = createClaudeTranscriptParser()
    parser.write(conversation)
    const mine = parser.snapshot()
    // Changes a nested list and a nested object, since a copy of the outer list alone would still
    // share both with the parser.
    mine[1]!.parts.length = 0
    mine[1]!.done!.at = 'never'
    expect(parser.snapshot()).toEqual(parseClaudeTranscript(conversation))
  })

  test('damaged lines and fields of the wrong type lose nothing else', () => {
    // Joined by line feeds, these make an empty line, a record cut off midway, null characters,
    // and valid JSON that is not an object. The records after them are objects whose fields have
    // the wrong type or are absent. The block ends in a line feed, so the second prompt starts on
    // a line of its own.
    const damaged = [
      '',
      '{"type":"user","message":{"role":"us',
      '\u0000\u0000\u0000',
      '[1]',
      'null',
      '"text"',
      lines(
        { type: 'user' },
        { type: 'user', message: 7 },
        { type: 'user', message: { content: [null, 3, { type: 'text', text: 4 }, { type: 'tool_result' }] } },
        { type: 'assistant', message: { content: 'text' } },
        { type: 'assistant', message: { content: [null, { type: 'tool_use' }, { type: 'thinking' }] } },
        { type: 'system', subtype: 'turn_duration', durationMs: 'long', timestamp: at(0) },
        { type: 'system', subtype: 'informational', content: {} },
        { type: 'attachment', attachment: [] },
        { type: 'attachment', attachment: { type: 'queued_command', origin: { kind: 'peer' }, prompt: 1 } },
        { type: 'queue-operation', operation: 'enqueue' },
      ),
    ].join('\n')
    // A timestamp that is a number counts as no time, so the prompt is kept with ts null.
    const text = lines(said('first')) + damaged + lines(said('second', { timestamp: 5 }))
    expect(parseClaudeTranscript(text)).toEqual([
      { role: 'user', ts: null, parts: [{ kind: 'text', text: 'first' }] },
      { role: 'user', ts: null, parts: [{ kind: 'text', text: 'second' }] },
    ])
  })
})

describe('prompts', () => {
  // Two prompts with the same parent are two tries at one message, and only the last is shown.
  // Once an answer has come, the first try is part of the conversation and stays.
  test('a prompt sent again from the same point replaces the first until it was answered', () => {
    const again = { parentUuid: 'p' }
    expect(outline(said('one', again), said('two', again))).toEqual(['> | text two'])
    expect(outline(said('one', again), answered(null, words('hm')), said('two', again))).toEqual([
      '> | text one',
      '< | text hm',
      '> | text two',
    ])
    // Prompts without a parent share no known point, so equal nulls must not count as a match;
    // otherwise the second would wipe out the first.
    expect(outline(said('one', { parentUuid: null }), said('two', { parentUuid: null }))).toHaveLength(2)
  })

  // The command name has a slash and the message has none, as in '/review-pr' and 'review-pr'. The
  // cases below depend on whether the two agree otherwise.
  const echo = (name: string, message: string, args = '') =>
    `<command-message>${message}</command-message>\n<command-name>/${name}</command-name>\n<command-args>${args}</command-args>`

  // Each text is given once as a plain string and once as a text block, and both must read alike.
  // Arguments lose the spaces around them: ' 12 ' gives '/review-pr 12'. The last case starts with
  // ordinary words, so the tag within it stays text.
  test.each([
    ['a command of the person', echo('review-pr', 'review-pr', ' 12 '), ['> | text /review-pr 12 | skill']],
    ['a command without arguments', echo('검토', '검토'), ['> | text /검토 | skill']],
    ['a built-in command', echo('model', 'model', 'opus'), []],
    ['an echo whose names differ', echo('review-pr', 'review'), []],
    ['output of a command', '<local-command-stdout>ok</local-command-stdout>', []],
    ['words that only mention a tag', 'why <command-name>?', ['> | text why <command-name>?']],
  ])('%s', (_, text, shown) => {
    expect(outline(said(text))).toEqual(shown)
    expect(outline(said([words(text)]))).toEqual(shown)
  })

  test('a prompt typed while the agent works follows its work', () => {
    // The origin's kind tells who queued the prompt: the blank one and the one from a task below
    // must leave no turn.
    const queued = (prompt: string, kind = 'human') => ({
      type: 'attachment',
      attachment: { type: 'queued_command', commandMode: 'prompt', prompt, origin: { kind } },
    })
    expect(
      outline(answered('tool_use', call('a')), queued('also this'), queued(' '), queued('/x', 'task')),
    ).toEqual(['< | tool Bash', '> | text also this'])
  })

  test('the shell escape gets its output once', () => {
    const shell = noted('<bash-input>ls -a </bash-input>')
    const printed = (out: string, err: string) =>
      noted(`<bash-stdout>${out}</bash-stdout><bash-stderr>${err}</bash-stderr>`)
    // The first output fills the open shell part and closes it, so the second finds none waiting
    // and adds nothing. The line feed after the output goes, while the space that ends the command
    // stays.
    expect(turnsOf(shell, printed('a\n', 'no'), printed('b', ''))).toEqual([
      { role: 'user', ts: null, parts: [{ kind: 'shell', command: 'ls -a ', stdout: 'a', stderr: 'no' }] },
    ])
    // The same texts with a permission mode are what a person typed.
    expect(outline(said('<bash-input>ls</bash-input>'))).toEqual(['> | text <bash-input>ls</bash-input>'])
  })

  test('clearing the context leaves only what follows', () => {
    const clear = noted(
      '<command-name>/clear</command-name>\n   <command-message>clear</command-message>\n   <command-args></command-args>',
    )
    // The late result names a call from before the clearing. It must neither bring the old answer
    // back nor open a turn of its own.
    expect(
      outline(said('old'), answered('tool_use', call('a')), clear, result('a', 'late'), said('new')),
    ).toEqual(['> | text new'])
  })

  test('only small raster pictures with a reference are shown', () => {
    const png = 'iVBORw0KGgoAAAANSUhEUgAA'
    const picture = (media_type: string, data: string) => ({
      type: 'image',
      source: { type: 'base64', media_type, data },
    })
    // Long enough for the pattern of a picture reference, which asks for 8 to 64 hexadecimal
    // digits or dashes.
    const uuid = '0a1b2c3d-0000'
    // In order: a valid picture, a declared type that is not raster, bytes that match no known
    // signature, a valid WebP, and one too large. The last has 12,582,936 Base64 characters, which
    // decode to 9,437,202 bytes, above the limit of 8,388,608.
    const blocks: object[] = [
      picture('image/png', png),
      picture('image/svg+xml', png),
      picture('image/png', 'PHN2Zz48L3N2Zz4='),
      picture('image/webp', 'UklGRgAAAABXRUJQVlA4'),
      picture('image/png', png + 'A'.repeat(12 * 1024 * 1024)),
    ]
    // The gap up to this index is written as nulls. A reference allows three digits for an index,
    // so a valid picture at 1000 can't be named and is left out, while 999 would still fit.
    blocks[1000] = picture('image/png', png)
    expect(turnsOf(said(blocks, { uuid }))[0]!.parts).toEqual([
      { kind: 'image', media_type: 'image/png', ref: `${uuid}:0` },
      { kind: 'image', media_type: 'image/webp', ref: `${uuid}:3` },
    ])
    // Without a uuid no picture gets a reference, and a prompt left without parts makes no turn.
    expect(turnsOf(said(blocks))).toEqual([])
  })
})

describe('answers', () => {
  // With no message id to tie them together, the answer after a completed one opens a new turn.
  // The text that ended its turn is marked as the final answer; the open one has no phase.
  test('an answer that ended its turn is not continued', () => {
    expect(
      turnsOf(answered('end_turn', words('done')), answered(null, words('more'))).map(turn => turn.parts),
    ).toEqual([[{ kind: 'text', text: 'done', phase: 'final_answer' }], [{ kind: 'text', text: 'more' }]])
  })

  test('reasoning that is meant as updates is commentary', () => {
    const updates = { ...answered(null, { type: 'thinking', thinking: 'On it' }), thinkingDisplay: 'updates' }
    expect(turnsOf(updates)[0]!.parts).toEqual([{ kind: 'text', text: 'On it', phase: 'commentary' }])
  })

  // Results for an id that is a number or that no call has are dropped. Call 'a' takes its first
  // result and stops waiting, so 'second' changes nothing. Its 4001 characters are cut to 4000,
  // with the full size and the call's id kept beside them.
  test('only the first result of a waiting call counts', () => {
    const [turn] = turnsOf(
      answered('tool_use', call('a'), call(undefined), call('skill', 'Skill', { skill: 'tidy' })),
      result(7, 'lost'),
      result('unknown', 'lost'),
      result('a', 'x'.repeat(4001)),
      result('a', 'second'),
      result('skill', '<tool_use_error>no such skill</tool_use_error>', { is_error: true }),
    )
    expect(turn!.parts).toMatchObject([
      { output: `${'x'.repeat(4000)}\n… trimmed`, output_ref: 'a', output_size: 4001, state: 'ok' },
      { output: '' },
      {
        summary: 'tidy',
        skill: { name: 'tidy', evidence: 'invocation', status: 'failed' },
        output: 'no such skill',
        state: 'error',
      },
    ])
    // A call without an id can't be matched with a result, so it must not look as if it were
    // waiting. The match above would not notice an extra state.
    expect(turn!.parts[1]).not.toHaveProperty('state')
  })
})

describe('notices', () => {
  // Lines printed by the agent program, which may be joined into one notice.
  const printed = (content: string, ms: number) => ({
    type: 'system',
    subtype: 'informational',
    content,
    timestamp: at(ms),
  })
  // What a command printed comes whole in one record, so it is not joined with other output.
  const output = (content: string, ms: number) => ({
    type: 'system',
    subtype: 'local_command',
    content: `<local-command-stdout>${content}</local-command-stdout>`,
    timestamp: at(ms),
  })

  // The limit for joining is 1000 ms and includes that value; 1001 is too late. It is measured
  // from the first line: 'c' at 1500 comes only 600 ms after 'b' but 1500 after 'a', so it stands
  // alone. Repeats are dropped only between a command's output and a printed line, in either
  // order, never between two outputs.
  test.each([
    ['lines written together are one notice', [printed('a', 0), printed('b', 1000)], ['> | notice a\nb']],
    ['later ones stand alone', [printed('a', 0), printed('b', 1001)], ['> | notice a', '> | notice b']],
    [
      'the time counts from the first line',
      [printed('a', 0), printed('b', 900), printed('c', 1500)],
      ['> | notice a\nb', '> | notice c'],
    ],
    ['what a command printed is not said again', [output('a\nb', 0), printed('b', 900)], ['> | notice a\nb']],
    ['nor the other way round', [printed('a', 0), output('a', 900)], ['> | notice a']],
    [
      'the same output twice is two outputs',
      [output('a', 0), output('a', 0)],
      ['> | notice a', '> | notice a'],
    ],
    [
      'what some commands answer is noted like a prompt',
      ['Set effort level to high', '(no content)', '\u001b[2mCompacted (ctrl+o)\u001b[22m'].map(text =>
        noted(`<local-command-stdout>${text}</local-command-stdout>`),
      ),
      ['> | notice Set effort level to high'],
    ],
    ['empty output is none', [output(' ', 0), printed('\u001b[0m', 0)], []],
  ])('%s', (_, records, shown) => {
    expect(outline(...records)).toEqual(shown)
  })

  // The agent is still at work when the notice comes, so it is put before the last turn, at index
  // 1 of two. The answer stays last, and its closing text can join the tool call.
  test('a notice does not split the turn that the agent is working on', () => {
    expect(
      outline(
        said('go'),
        answered('tool_use', call('a')),
        printed('careful', 0),
        answered('end_turn', words('ok')),
      ),
    ).toEqual(['> | text go', '> | notice careful', '< | tool Bash | text ok'])
  })

  test('the time a turn took belongs to the answer before it, unless a new prompt came', () => {
    const duration = { type: 'system', subtype: 'turn_duration', durationMs: 5, timestamp: at(0) }
    const answer = answered('end_turn', words('ok'))
    // The notice between the two is stepped over when the answer is looked for; a prompt, as in
    // the next check, is not.
    expect(turnsOf(answer, printed('note', 0), duration)[0]!.done).toEqual({ at: at(0), ms: 5 })
    expect(turnsOf(answer, said('next'), duration)[0]).not.toHaveProperty('done')
    const asked = { ...answered('tool_use', call('a', 'AskUserQuestion')), timestamp: at(0) }
    // The record claims 5 ms, but the turn began at 0 with a question to the person and the record
    // came at 30,000. The whole span is expected here.
    expect(turnsOf(asked, answer, { ...duration, timestamp: at(30_000) })[0]!.done!.ms).toBe(30_000)
  })

  // The first two records share the sender and message id, 's1|m1', though one is an attachment
  // and the other a meta record. The third has the id 'm2' and is new.
  test('a message of another session shows once, however often it is delivered', () => {
    const origin = { kind: 'peer', from: 's1', msg_id: 'm1' }
    const prompt = '<cross-session-message from-name="Backend">\nThe API is ready\n</cross-session-message>'
    const attached = { type: 'attachment', attachment: { type: 'queued_command', prompt, origin } }
    const written = noted(prompt, { isMeta: true, origin: { ...origin, name: 'Backend' } })
    // The body given in the origin is preferred to the text in the envelope, so 'Bye' is shown.
    // The blank name counts as none, and the sender's name comes from the envelope's attribute.
    const other = noted(prompt, { isMeta: true, origin: { ...origin, msg_id: 'm2', body: 'Bye', name: ' ' } })
    expect(turnsOf(attached, written, other).flatMap(turn => turn.parts)).toEqual([
      { kind: 'notice', text: 'The API is ready', source: 'peer:Backend' },
      { kind: 'notice', text: 'Bye', source: 'peer:Backend' },
    ])
  })

  // The same report arrives in four forms: queued, attached, noted and as a typed block. The first
  // one sets the time of the turn, and the others must add nothing.
  test('a subagent reports once, a background shell not at all', () => {
    const notification = (summary: string, id: string) =>
      `<task-notification>\n<task-id>${id}</task-id>\n<tool-use-id>t</tool-use-id>\n<status>completed</status>\n<summary>${summary}</summary>\n<result>All &lt;b&gt; found</result>\n</task-notification>`
    // The title itself contains quotes, so it has to reach to the last quote of the summary, not
    // the next one.
    const agent = notification('Agent "Find "all" callers" completed', 'a1')
    const turns = turnsOf(
      answered('end_turn', words('started')),
      { type: 'queue-operation', operation: 'enqueue', content: agent, timestamp: at(1) },
      { type: 'attachment', attachment: { commandMode: 'task-notification', prompt: agent } },
      noted(agent),
      said([words(agent)]),
      noted(notification('Background command "npm test" completed (exit code 0)', 'b1')),
    )
    // Leaves out the answer at the start; the single turn that remains also shows that the
    // background command made none. The escaped angle brackets in the result are turned back, and
    // figures the notification lacks are null.
    expect(turns.slice(1)).toEqual([
      {
        role: 'user',
        ts: at(1),
        parts: [
          {
            kind: 'task_result',
            tasks: [
              {
                id: 'a1',
                title: 'Find "all" callers',
                agent: null,
                model: null,
                status: 'completed',
                duration_ms: null,
                turns: null,
                tool_calls: null,
                tokens: null,
                result: 'All <b> found',
              },
            ],
          },
        ],
      },
    ])
  })
})

test('a tool that a driving program runs on its host is answered by its later result', () => {
  const driven = { promptSource: 'sdk', uuid: '0a1b2c3d-0000' }
  const handoff =
    'PreToolUse:Bash hook error: [hook]: Tamlin executes this tool on the host and returns its result as the next user message. Wait.'
  // One prompt carries two results and the person's own words. Each result opens with a line
  // naming its tool and call, and its text may be spread over several blocks: 'file ' and 'list'
  // become 'file list'.
  const records = [
    answered('tool_use', call('a')),
    result('a', handoff, { is_error: true }),
    said(
      [
        words('Tool result (Bash, id=a):\n'),
        words('file '),
        words('list'),
        { type: 'image', source: { type: 'base64', media_type: 'image/gif', data: 'R0lGODlhAQABAAAAACw=' } },
        words('\n\n'),
        words('Tool result (Lookup, id=b):\n'),
        words('found'),
        words('\n\n'),
        words('and now?'),
      ],
      driven,
    ),
  ]
  // The hook's error only hands the call over, so the call must go on waiting, without output and
  // without being marked as failed.
  expect(turnsOf(...records.slice(0, 2))[0]!.parts).toMatchObject([{ output: '', state: 'pending' }])
  const [turn, prompt] = turnsOf(...records)
  // The picture is block 3 of the prompt record, after the heading and two texts, and its
  // reference leads there. No call 'b' was ever read, so its result makes a tool part of its own,
  // with the name as summary and no input.
  expect(turn!.parts).toEqual([
    expect.objectContaining({
      name: 'Bash',
      output: 'file list',
      state: 'ok',
      images: [{ media_type: 'image/gif', ref: '0a1b2c3d-0000:3' }],
    }),
    {
      kind: 'tool',
      name: 'Lookup',
      summary: 'Lookup',
      input: '',
      output: 'found',
      call_id: 'b',
      state: 'ok',
    },
  ])
  // Only the words after the last result remain as the prompt.
  expect(prompt!.parts).toEqual([{ kind: 'text', text: 'and now?' }])
})

test('an answer with its reasoning is one turn, and what stands in place of one is none', () => {
  // The model name marks this as no real answer, so no turn appears between the prompts around it.
  const placeholder = part('c', words('No response requested.'), { model: '<synthetic>' })
  // Each part says that it ended the turn, even the reasoning. The shared id 'a' is what lets the
  // text join the reasoning before it, while 'b' differs and opens a new turn.
  const records = [
    said('Weigh it'),
    part('a', { type: 'thinking', thinking: 'This or that' }),
    part('a', words('That')),
    part('b', words('And more')),
    said('Stop'),
    placeholder,
    said('Go on'),
    part('d', words('Done')),
  ]
  expect(outline(...records)).toEqual([
    '> | text Weigh it',
    '< | thinking This or that | text That',
    '< | text And more',
    '> | text Stop',
    '> | text Go on',
    '< | text Done',
  ])
})
