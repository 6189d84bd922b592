/*
 * Runs the transcript reader against real files in a temporary folder that is made anew for each
 * test. Helpers build lines in the record format of each agent, `put` writes them, and the tests
 * compare the flattened texts of the turns. Reads under one key build on one another, so the order
 * of writes and reads within a test matters; where an answer must not lean on earlier reads, a new
 * reader is made. Claude Code, Codex and Antigravity share one set of tests for growing files,
 * while threads in several files and OpenCode's database have their own.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { AgentKind } from '../../shared/agents'
import { TranscriptReader, type TranscriptReaderDeps } from './transcript-reader'
import type { TranscriptReadResult } from './transcript-reading'

const ID = '0a1b2c3d-0000-4000-8000-000000000001'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'conversations-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * All agents get the same folder, looked up at each call. `options` comes last, so a test can
 * replace even `data`.
 */
function newReader(options: Partial<TranscriptReaderDeps> = {}): TranscriptReader {
  return new TranscriptReader({ data: () => folder, ...options })
}

/** Where each agent keeps a conversation, and a line that one of its prompts makes. */
const FILES = {
  claude: {
    path: `projects/-my-app/${ID}.jsonl`,
    // `more` adds fields such as `uuid` and `parentUuid` for the tests that chain records.
    prompt: (text: string, more: object = {}) =>
      line({ type: 'user', permissionMode: 'plan', message: { role: 'user', content: text }, ...more }),
  },
  codex: {
    path: `sessions/2026/03/01/rollout-2026-03-01T10-00-00-${ID}.jsonl`,
    prompt: (message: string) => line({ type: 'event_msg', payload: { type: 'user_message', message } }),
  },
  agy: {
    path: `brain/${ID}/.system_generated/logs/transcript_full.jsonl`,
    // Each call takes the next step number, so two calls with the same text give different
    // records.
    prompt: (content: string) =>
      line({ step_index: ++steps, type: 'USER_INPUT', status: 'DONE', content, created_at: 'now' }),
  },
} as const
type FileAgent = keyof typeof FILES
/** Starts high, so that every line with a text of the same length is as long. */
let steps = 100

/**
 * JSON escapes line breaks inside a text, so a record stays on one line, and it leaves out fields
 * that are undefined.
 */
const line = (record: object) => `${JSON.stringify(record)}\n`

/**
 * Overwrites a file that is already there, and returns the full path for later appends.
 */
function put(path: string, text: string): string {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}

/**
 * A part without a text shows as its kind, so a tool call appears as 'tool'. A conversation that
 * isn't found gives undefined, which differs from an empty list.
 */
function texts(result: TranscriptReadResult | null): string[] | undefined {
  return result?.turns.flatMap(turn => turn.parts.map(part => ('text' in part ? part.text : part.kind)))
}

describe.each(['claude', 'codex', 'agy'] as const)('a growing conversation of %s', agent => {
  const { path, prompt } = FILES[agent]

  test('is read on, each line once, and an unfinished last line shows early', () => {
    const reader = newReader()
    const read = () => reader.read('s', agent, ID, '/my/app')
    expect(read()).toBeNull()

    // The second line is complete but no JSON, so it must be skipped without stopping what
    // follows. The dash and the umlaut take several bytes each, so positions in bytes and in
    // characters differ.
    const file = put(path, `${prompt('One — ändern')}{"damaged\n`)
    const first = read()!
    expect(texts(first)).toEqual(['One — ändern'])
    expect(first).toMatchObject({ changed: true, truncated: false })
    const unchanged = read()!
    expect(unchanged.changed).toBe(false)
    // The very same list, not just an equal one: callers can tell by identity that nothing
    // changed.
    expect(unchanged.turns).toBe(first.turns)

    const next = Buffer.from(prompt('Zwö'))
    // `indexOf` on a buffer gives the first byte of 'ö', which takes two in UTF-8. One further is
    // the middle of the character, so the first append ends in half a letter.
    const middle = next.indexOf('ö') + 1
    appendFileSync(file, next.subarray(0, middle))
    expect(texts(read())).toEqual(['One — ändern'])
    // Everything but the line break: the record is whole JSON now, though its line is unfinished,
    // and shows as a preview.
    appendFileSync(file, next.subarray(middle, -1))
    expect(texts(read())).toEqual(['One — ändern', 'Zwö'])
    // The line break completes the line that was previewed before. It is now read for good and
    // must not show twice.
    appendFileSync(file, `\n${prompt('Three')}`)
    expect(texts(read())).toEqual(['One — ändern', 'Zwö', 'Three'])
    // Reading on must not alter an answer that was handed out earlier.
    expect(texts(first)).toEqual(['One — ändern'])
  })

  test('reads the same wherever a write was cut', () => {
    // Holds a blank line and a damaged one besides the two prompts, so cuts fall into those as
    // well as into characters of several bytes.
    const bytes = Buffer.from(`${prompt('Eins — ändern')}\n{"broken\n${prompt('Two')}`)
    const file = put(path, '')
    // Both ends are included: at 0 the first read meets an empty file, at the full length the
    // second finds nothing added.
    for (let cut = 0; cut <= bytes.length; cut++) {
      writeFileSync(file, bytes.subarray(0, cut))
      const reader = newReader()
      reader.read('s', agent, ID, '/my/app')
      appendFileSync(file, bytes.subarray(cut))
      expect(texts(reader.read('s', agent, ID, '/my/app')), `cut at ${cut}`).toEqual(['Eins — ändern', 'Two'])
    }
  })

  test('starts over when its file was cut, rewritten or replaced, and ends with it', () => {
    const reader = newReader()
    const read = () => reader.read('s', agent, ID, '/my/app')
    const file = put(path, prompt('One') + prompt('Two'))
    expect(texts(read())).toEqual(['One', 'Two'])

    // The file is now shorter than what was already read, so the reader can't just go on from its
    // old position.
    truncateSync(file, 0)
    appendFileSync(file, prompt('Six'))
    expect(read()).toMatchObject({ changed: true })
    expect(texts(read())).toEqual(['Six'])

    // 'Ten' makes a line just as long as 'Six', so the size gives nothing away. The modification
    // time is set by hand so that it surely differs.
    writeFileSync(file, prompt('Ten'))
    utimesSync(file, 1, 1)
    expect(texts(read())).toEqual(['Ten'])

    // The file moved into place is longer than the old one. By size alone it would pass for the
    // old file with lines added.
    const copy = put('copy', prompt('Moved') + prompt('here'))
    renameSync(copy, file)
    expect(texts(read())).toEqual(['Moved', 'here'])

    rmSync(file)
    expect(read()).toBeNull()
  })

  test('is read from its newest bytes when it is long', () => {
    const lines = ['One', 'Two', 'Six'].map(text => prompt(text))
    // The texts are plain ASCII, so the length in characters is also the size in bytes.
    const size = lines.join('').length
    put(path, lines.join(''))
    // The limit applies where a reading starts, so each size needs a new reader.
    const read = (firstReadBytes: number) => newReader({ firstReadBytes }).read('s', agent, ID, '/my/app')!
    expect(read(size).truncated).toBe(false)
    expect(texts(read(size))).toEqual(['One', 'Two', 'Six'])
    // One byte less than the whole starts inside the first line, which is then dropped entirely,
    // leaving 'Two' and 'Six'. With 5 bytes not even the last line is whole, and the answer is an
    // empty list, not null.
    expect(read(size - 1).truncated).toBe(true)
    expect(texts(read(size - 1))).toEqual(['Two', 'Six'])
    expect(texts(read(5))).toEqual([])
  })

  test('can be read ahead in steps, with the same answers', async () => {
    // About 4 MB, enough for reading ahead to take more than one step.
    const long = Array.from({ length: 40 }, (_, index) => prompt(`${index} ${'x'.repeat(100_000)}`)).join('')
    put(path, long)
    const expected = newReader().read('s', agent, ID, '/my/app')!.turns
    expect(expected).toHaveLength(40)

    const reader = newReader()
    let turnsOfTheLoop = 0
    // The timer can fire only when `prepare` gives way to the event loop, so a count above zero
    // proves that it does.
    const count = setInterval(() => turnsOfTheLoop++, 0)
    await reader.prepare('s', agent, ID, '/my/app')
    clearInterval(count)
    expect(turnsOfTheLoop).toBeGreaterThan(0)
    // Reading ahead doesn't count as an answer: the first `read` after it still reports a change.
    expect(reader.read('s', agent, ID, '/my/app')).toMatchObject({ changed: true, turns: expected })

    // Whoever reads meanwhile gets everything at once.
    const eager = newReader()
    // Not awaited on purpose. `prepare` registers its work before its first await, so the `read`
    // on the next line finds it and finishes the remaining steps at once.
    const preparing = eager.prepare('s', agent, ID, '/my/app')
    expect(eager.read('s', agent, ID, '/my/app')!.turns).toEqual(expected)
    await preparing
    expect(eager.read('s', agent, ID, '/my/app')!.changed).toBe(false)

    // Forgetting ends the work midway, and the promise of `prepare` must still resolve instead of
    // hanging.
    const dropped = eager.prepare('t', agent, ID, '/my/app')
    eager.forget('t')
    await dropped
    expect(await eager.toolOutput('t', 'x')).toBeNull()
  })
})

test('the settings that the records name come with the turns', () => {
  put(FILES.claude.path, FILES.claude.prompt('Hello'))
  // The mode comes from the `permissionMode` of the prompt's line. No record names a model or an
  // effort, so those stay null.
  expect(newReader().read('s', 'claude', ID)!.meta).toEqual({ model: null, effort: null, mode: 'plan' })
})

test('a session that goes over to another conversation, or another agent, starts afresh', () => {
  const other = ID.replace(/1$/, '2')
  put(FILES.claude.path, FILES.claude.prompt('One'))
  put(FILES.claude.path.replace(ID, other), FILES.claude.prompt('Two'))
  put(FILES.codex.path, FILES.codex.prompt('Three'))
  const reader = newReader()
  // All reads share the key 's'. The last one keeps the id of the first and differs in the agent,
  // so both must be compared before a reading is reused.
  const read = (agent: AgentKind, id: string) => texts(reader.read('s', agent, id))
  expect(read('claude', ID)).toEqual(['One'])
  expect(read('claude', other)).toEqual(['Two'])
  expect(read('codex', ID)).toEqual(['Three'])
})

test('where a Claude Code conversation is found', () => {
  const file = put(FILES.claude.path, '')
  const copy = put('copy.jsonl', '')
  // A new reader each time, because one reader remembers the files it found for an id and would
  // answer from memory.
  const locate = (id: string, cwd?: string, pinned?: string) =>
    newReader({ pinnedFile: () => pinned }).locate('claude', id, cwd)
  expect(locate(ID, '/my/app')).toEqual([file])
  // The working directory is only a hint: with a wrong one, or none, the file is still found among
  // all projects.
  expect(locate(ID, '/elsewhere')).toEqual([file])
  expect(locate(ID)).toEqual([file])
  expect(locate(ID, '/my/app', copy)).toEqual([copy])
  // A pinned copy that doesn't exist yet gives nothing, rather than falling back to the project's
  // own file.
  expect(locate(ID, '/my/app', `${copy}.part`)).toEqual([])
  // This id would lead to the real file if it were joined into a path, but it is no UUID and is
  // turned down first.
  expect(locate(`../-my-app/${ID}`)).toEqual([])
  expect(newReader({ data: () => null }).locate('agy', ID)).toEqual([])
})

test('a prompt that goes back hides what was taken back, also in what was read before', () => {
  const { prompt } = FILES.claude
  // The answer's text is its own `uuid`, so the expected lists show which records survived.
  const answer = (uuid: string, parentUuid: string) =>
    line({ type: 'assistant', uuid, parentUuid, message: { content: [{ type: 'text', text: uuid }] } })
  const file = put(
    FILES.claude.path,
    prompt('One', { uuid: 'u1', parentUuid: null }) +
      answer('a1', 'u1') +
      prompt('Two', { uuid: 'u2', parentUuid: 'a1' }) +
      answer('a2', 'u2'),
  )
  const reader = newReader()
  expect(texts(reader.read('s', 'claude', ID))).toEqual(['One', 'a1', 'Two', 'a2'])
  // The new prompt hangs on 'a1', as 'u2' did. That starts a second branch, and 'Two' and 'a2' on
  // the old one disappear, although this reader has already shown them.
  appendFileSync(file, prompt('Zwei', { uuid: 'u3', parentUuid: 'a1' }))
  expect(texts(reader.read('s', 'claude', ID))).toEqual(['One', 'a1', 'Zwei'])
  appendFileSync(file, answer('a3', 'u3'))
  expect(texts(reader.read('s', 'claude', ID))).toEqual(['One', 'a1', 'Zwei', 'a3'])
  // Reading from scratch must agree with reading on.
  expect(texts(newReader().read('s', 'claude', ID))).toEqual(['One', 'a1', 'Zwei', 'a3'])
})

describe('a Codex thread in several files', () => {
  const { prompt } = FILES.codex
  const OTHER = ID.replace(/1$/, '2')
  const rollout = (time: string, id = ID) => `sessions/2026/03/01/rollout-2026-03-01T${time}-${id}.jsonl`
  const header = (history_base?: object) => line({ type: 'session_meta', payload: { id: ID, history_base } })
  // Describes where a newer file goes on from: `kept` is the part of the older text that still
  // counts. It ends in a line break, so a header and one prompt split into three pieces and give
  // an ordinal of 2, the number of records kept.
  const base = (kept: string, ordinal = kept.split('\n').length - 1, thread_id = OTHER) => ({
    thread_id,
    end_ordinal_exclusive: ordinal,
    end_byte_offset: kept.length,
  })
  const read = () => texts(newReader().read('s', 'codex', ID))

  test('is read whole, in the order of the names, while no file goes on from another', () => {
    put(rollout('11-00-00'), header() + prompt('Two'))
    put(rollout('12-00-00'), header() + prompt('Three'))
    // Lies in the folder of a later day and is written after two others, yet comes first: the time
    // in the file's name decides. The suffix after the id doesn't keep it out of the thread.
    put(rollout('10-00-00', `${ID}_1`).replace('01/roll', '02/roll'), header() + prompt('One'))
    // The header carries `ID` here too, but the name holds the other id, so the file is left out.
    put(rollout('13-00-00', OTHER), header() + prompt('Another thread'))
    expect(read()).toEqual(['One', 'Two', 'Three'])
  })

  test('ends each older file where the newer one goes on from', () => {
    const oldest = header() + prompt('One')
    put(rollout('10-00-00', OTHER), oldest + prompt('Taken back'))
    const middle = header(base(oldest)) + prompt('Two')
    put(rollout('11-00-00'), middle + prompt('Also taken back'))
    // The ordinal counts along the whole chain: 2 records kept from the oldest file and 2 in
    // `middle` make 4. The byte offset counts within the one file only.
    put(rollout('12-00-00'), header(base(middle, 4, ID)) + prompt('Three'))
    expect(read()).toEqual(['One', 'Two', 'Three'])
  })

  const kept = header() + prompt('One')
  // The last column says how many more files hold the same text. With one more, two files fit
  // equally well and neither is chosen. In the other rows the point itself doesn't hold: `kept`
  // has 2 records, so a count of 3 matches nothing.
  test.each([
    ['a second file holds the same point', base(kept), 1],
    ['no file has so many records there', base(kept, 3), 0],
    ['the point is inside a line', { ...base(kept), end_byte_offset: kept.length - 1 }, 0],
    ['the point is beyond the file', { ...base(kept), end_byte_offset: 9_999 }, 0],
    ['the thread is no id', { ...base(kept), thread_id: '../x' }, 0],
    ['the count is no number', { ...base(kept), end_ordinal_exclusive: '2' }, 0],
  ])('shows less rather than guess when %s', (_, historyBase, copies) => {
    put(rollout('10-00-00', OTHER), kept)
    if (copies > 0) put(rollout('10-30-00', OTHER), kept)
    put(rollout('11-00-00'), header(historyBase) + prompt('New'))
    expect(read()).toEqual(['New'])
  })

  test('follows new files, and starts over when one goes back', () => {
    // With 0 the files are looked for again at each read, so a new one shows without a wait.
    const reader = newReader({ relocateMs: 0 })
    const readOn = () => reader.read('s', 'codex', ID)!
    const first = header() + prompt('One')
    put(rollout('10-00-00'), first + prompt('Two'))
    expect(texts(readOn())).toEqual(['One', 'Two'])
    expect(readOn().changed).toBe(false)

    const next = header(base(first, 2, ID))
    // The first 50 characters end inside the header, so it can't be known yet where this file goes
    // on from, and the old turns stay.
    const newer = put(rollout('11-00-00'), next.slice(0, 50))
    expect(texts(readOn())).toEqual(['One', 'Two'])
    appendFileSync(newer, next.slice(50) + prompt('Zwei'))
    // The finished header keeps 2 records of the older file, its own header and 'One', so 'Two'
    // falls away.
    expect(texts(readOn())).toEqual(['One', 'Zwei'])
    // A long interval doesn't matter to a new reader, whose first read looks for the files anyway.
    expect(texts(newReader({ relocateMs: 60_000 }).read('s', 'codex', ID))).toEqual(['One', 'Zwei'])
  })

  test('is cut from its newest file backwards when it is long', () => {
    const files = ['One', 'Two', 'Six'].map(text => header() + prompt(text) + prompt(`${text}!`))
    for (const [index, text] of files.entries()) put(rollout(`1${index}-00-00`), text)
    // Room for the whole newest file, the last line of the middle one, and one byte more, which is
    // the line break before that line. So 'Two!' is the oldest line that is wholly in range.
    const firstReadBytes = files[2]!.length + prompt('Two!').length + 1
    const result = newReader({ firstReadBytes }).read('s', 'codex', ID)!
    expect(texts(result)).toEqual(['Two!', 'Six', 'Six!'])
    expect(result.truncated).toBe(true)
  })
})

describe('what a turn only refers to', () => {
  const png = 'iVBORw0KGgoAAAANSUhEUg=='
  const image = (media_type: string, data = png) => ({
    type: 'image',
    source: { type: 'base64', media_type, data },
  })
  const result = (tool_use_id: string, content: unknown, more: object = {}) => ({
    type: 'tool_result',
    tool_use_id,
    content,
    ...more,
  })
  const user = (content: unknown, more: object = {}) =>
    line({ type: 'user', uuid: ID, message: { content }, ...more })

  async function fetched(
    agent: FileAgent,
    text: string,
    ref: string,
    what: 'image' | 'toolOutput' = 'toolOutput',
  ) {
    put(FILES[agent].path, text)
    // Small chunks, so that the lines lie across them.
    const reader = newReader({ findChunkBytes: text.length < 10_000 ? 64 : 1_000_000 })
    // Before the conversation has been read under this key, there is nothing to look a reference
    // up in.
    expect(await reader[what]('s', ref)).toBeNull()
    reader.read('s', agent, ID)
    return reader[what]('s', ref)
  }

  test.each([
    ['in a prompt', `${ID}:1`, `data:image/png;base64,${png}`],
    ['in a result', `${ID}:2:0`, `data:image/png;base64,${png}`],
    ['that is none', `${ID}:3`, null],
    ['that is not there', `${ID}:4`, null],
    ['by a malformed reference', `${ID}:1:2:3`, null],
  ])('a picture %s', async (_, ref, expected) => {
    // References count from 0: `:1` is the second block, and `:2:0` the first item inside the tool
    // result. The picture declared as JPEG is expected back as PNG, so the declared type isn't
    // what counts, and the last one is refused despite its declared type.
    const content = ['x', image('image/jpeg'), result('t', [image('image/png')]), image('image/png', 'AAAA')]
    expect(await fetched('claude', `${user(content)}${user('later', { uuid: 'other' })}`, ref, 'image')).toBe(
      expected,
    )
  })

  // One character over the limit of 2,000,000. Each takes two bytes in UTF-8, so a limit counted
  // in bytes would cut far earlier.
  const long = 'ä'.repeat(2_000_001)
  const payload = (type: string, output: unknown) =>
    line({ type: 'response_item', payload: { type, call_id: 'c1', output } })
  const generic = (step_index: number, type: string, content: string) => line({ step_index, type, content })
  // Several texts also hold a record that mentions the reference without being the result: a
  // prompt that says 't1', a call with the same `call_id`, a step of another type. Step 11 must
  // not match a search for step 1. The malformed reference gives null even though a result with
  // that very id exists.
  test.each<[string, FileAgent, string, string, string | null]>([
    ['Claude Code', 'claude', user([result('t1', [{ text: 'a' }, { text: 'b' }])]) + user('t1'), 't1', 'ab'],
    [
      'Codex',
      'codex',
      payload('function_call_output', 'whole') + payload('function_call', 'no'),
      'c1',
      'whole',
    ],
    ['Codex in blocks', 'codex', payload('x_output', { content: [{ text: 'whole' }] }), 'c1', 'whole'],
    [
      'Antigravity',
      'agy',
      generic(1, 'GENERIC', 'Created At: 1\nwhole') +
        generic(1, 'USER_INPUT', 'no') +
        generic(11, 'GENERIC', 'no'),
      'agy-step:1',
      'whole',
    ],
    ['a coloured one', 'claude', user([result('t1', '\x1b[32m✓\x1b[0m src/a.ts')]), 't1', '✓ src/a.ts'],
    ['a malformed reference', 'claude', user([result('t"1', 'x')]), 't"1', null],
    ['an unknown call', 'claude', user([result('t1', 'x')]), 't2', null],
    [
      'a very long one',
      'claude',
      user([result('t1', long)]),
      't1',
      `${long.slice(1)}\n… (${(2_000_001).toLocaleString()} characters in all)`,
    ],
  ])('a whole output: %s', async (_, agent, text, ref, expected) => {
    expect(await fetched(agent, text, ref)).toBe(expected)
  })

  test('a tool that ran on a host is answered by the host, never by the note that it will be', async () => {
    const handoff =
      'PreToolUse:Bash hook error: Tamlin runs this tool on the host and returns its result as the next user message'
    const note = user([result('t1', handoff, { is_error: true })])
    // The header with the id and the output are separate blocks; only the second is expected back.
    const host = ['Tool result (Bash, id=t1):\n', 'whole'].map(text => ({ type: 'text', text }))
    expect(await fetched('claude', note + user(host, { promptSource: 'sdk' }), 't1')).toBe('whole')
    // With the note alone the answer is null, so the note is never passed off as the tool's
    // output.
    expect(await fetched('claude', note, 't1')).toBeNull()
  })
})

test("OpenCode's conversation comes from its store, and from memory while that is unchanged", async () => {
  const store = join(folder, 'opencode.db')
  const db = new Database(store)
  db.exec(`
    CREATE TABLE session (id TEXT, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
    CREATE TABLE message (id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
    CREATE TABLE part (id TEXT, message_id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
    INSERT INTO session VALUES ('ses_1', 'Mend', '/my/app', NULL, 1, NULL);`)
  // The message and its single part share a time, and a part with a `tool` makes the message the
  // assistant's.
  const say = (id: string, time: number, part: object) => {
    const message = JSON.stringify({
      role: part && 'tool' in part ? 'assistant' : 'user',
      time: { created: time },
    })
    db.prepare('INSERT INTO message VALUES (?, ?, ?, ?, ?)').run(id, 'ses_1', time, time, message)
    db.prepare('INSERT INTO part VALUES (?, ?, ?, ?, ?, ?)').run(
      `p${id}`,
      id,
      'ses_1',
      time,
      time,
      JSON.stringify(part),
    )
  }
  say('msg_1', 1, { type: 'text', text: 'Mend it' })
  // A store that nobody wrote to for a while isn't even opened.
  utimesSync(store, 1, 1)
  const reader = newReader({ data: () => store })
  const read = () => reader.read('s', 'opencode', 'ses_1')!
  const first = read()
  expect(texts(first)).toEqual(['Mend it'])
  expect(read()).toMatchObject({ changed: false })
  expect(read().turns).toBe(first.turns)

  // Written through the connection that is still open, which changes the store's file and ends the
  // answers from memory.
  say('msg_2', 2, { type: 'tool', tool: 'bash', state: { status: 'completed', output: 'whole' } })
  expect(texts(read())).toEqual(['Mend it', 'tool'])
  // The reference names the message and the position of the part in it.
  expect(await reader.toolOutput('s', 'msg_2:0')).toBe('whole')
  expect(reader.locate('opencode', 'ses_1')).toEqual([store])

  const preparing = reader.prepare('t', 'opencode', 'ses_1')
  reader.forget('t')
  await preparing
  // The reference is valid, so null shows that forgetting also dropped the reading.
  expect(await reader.toolOutput('t', 'msg_2:0')).toBeNull()
  await reader.prepare('t', 'opencode', 'ses_1')
  expect(reader.read('t', 'opencode', 'ses_1')).toMatchObject({ changed: true, turns: read().turns })
  // The reading under 's' is replaced by one for 'ses_2' even though that session isn't found, so
  // the output of 'ses_1' can't be fetched under this key any more.
  expect(reader.read('s', 'opencode', 'ses_2')).toBeNull()
  expect(await reader.toolOutput('s', 'msg_2:0')).toBeNull()
  db.close()
})
