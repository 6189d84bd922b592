/*
 * Makes conversations of a requested size for four agents. For three of them an endless generator
 * yields JSON lines; `writeSample` takes as many as it needs and keeps the generator, so `grow`
 * continues with the right numbers and references. The fourth gets a SQLite database, whose rows
 * come from the same function while it is filled and when it grows. All contents follow from
 * counters, so the same size gives the same conversation again.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'

/*
 * Long conversations in the agents' own formats. Each turn has a prompt, twenty commands with outputs of up to
 * 6 KB, and an answer; every third answer holds a character beyond ASCII, as real ones do.
 */

export interface SampleConversation {
  /**
   * The shared `ID` for agents that keep files, `ses_1` for the database.
   */
  id: string
  /**
   * The size when it was written, which `grow` doesn't update. For the database it is the length
   * of the JSON in its rows, not that of the file.
   */
  bytes: number
  /** Adds one record at its end. */
  grow(): void
}

/** Writes a conversation of about so many bytes where its agent would keep it, below a folder. */
export function writeSample(agent: SampleAgent, folder: string, bytes: number): SampleConversation {
  if (agent === 'opencode') return writeStore(join(folder, 'opencode.db'), bytes)
  const { path, lines } = FILES[agent]
  const file = join(folder, path)
  const endless = lines()
  // The generators never return, so each step has a string. The cast is needed because the type of
  // `next()` allows for an end.
  const next = () => endless.next().value as string
  let text = ''
  // Only whole records are added, so the text ends up to one record beyond the wanted size.
  // Characters are counted here and UTF-8 bytes in the result, where a `✓` is one character but
  // three bytes.
  while (text.length < bytes) text += next()
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return { id: ID, bytes: Buffer.byteLength(text), grow: () => appendFileSync(file, next()) }
}

const ID = '0a1b2c3d-0000-4000-8000-000000000001'
const COMMANDS_PER_TURN = 20

const line = (record: object) => `${JSON.stringify(record)}\n`
/**
 * Months count from zero, so 2 is March, as in the path of the codex file. Records are a second
 * apart: index 61 lies a minute and a second after midnight.
 */
const timeOf = (index: number) => new Date(Date.UTC(2026, 2, 1) + index * 1000).toISOString()
/**
 * The three lines have 79 characters and are repeated 1 to 75 times. Index 74 gives the longest
 * output, 75 × 79 = 5,925 characters, and index 75 starts again with a single copy.
 */
const outputOf = (index: number) =>
  'export function area(shape) {\n\treturn shape.width * shape.height // "square"\n}\n'.repeat(
    1 + (index % 75),
  )
const answerOf = (turn: number) => `${'The area is right now. '.repeat(20)}${turn % 3 === 0 ? '✓' : ''}`

/**
 * The paths are put together while the module loads, so `ID` has to be declared above. The
 * generators may stand below, because function declarations are hoisted.
 */
const FILES = {
  claude: { path: join('projects', '-app', `${ID}.jsonl`), lines: claudeLines },
  codex: {
    path: join('sessions', '2026', '03', '01', `rollout-2026-03-01T00-00-00-${ID}.jsonl`),
    lines: codexLines,
  },
  agy: {
    path: join('brain', ID, '.system_generated', 'logs', 'transcript_full.jsonl'),
    lines: agyLines,
  },
}

export type SampleAgent = keyof typeof FILES | 'opencode'
/**
 * Kept by hand: an agent added to `FILES` joins the type by itself, but not this list.
 */
export const SAMPLE_AGENTS: readonly SampleAgent[] = ['claude', 'codex', 'agy', 'opencode']

function* claudeLines(): Generator<string> {
  let index = 0
  const entry = (type: string, content: unknown, more: object = {}) => {
    // Read before `index` is raised below, so each entry points to the one before it: the first
    // has no parent and becomes entry-1, the second has the parent entry-1 and becomes entry-2.
    const parentUuid = index === 0 ? null : `entry-${index}`
    const message = {
      role: type,
      content,
      model: type === 'assistant' ? 'claude-opus-4-1' : undefined,
      ...more,
    }
    const place = { isSidechain: false, cwd: '/app', sessionId: ID, version: '2.0.0', gitBranch: 'main' }
    return line({ parentUuid, ...place, type, message, uuid: `entry-${++index}`, timestamp: timeOf(index) })
  }
  const usage = { input_tokens: 4, cache_read_input_tokens: 90_000, output_tokens: 300 }
  for (let turn = 0; ; turn++) {
    yield entry('user', 'Mend the area.')
    for (let command = 0; command < COMMANDS_PER_TURN; command++) {
      // Fixed before the two entries raise `index`, so that the result names the same id as its
      // call.
      const id = `toolu_${index}`
      const call = { type: 'tool_use', id, name: 'Bash', input: { command: 'cat area.ts' } }
      yield entry('assistant', [call], { stop_reason: 'tool_use', usage })
      yield entry('user', [{ type: 'tool_result', tool_use_id: id, content: outputOf(index) }])
    }
    yield entry('assistant', [{ type: 'text', text: answerOf(turn) }], { stop_reason: 'end_turn', usage })
  }
}

function* codexLines(): Generator<string> {
  let index = 0
  // The index is raised after use, so the `call_id` taken below equals the index of the reasoning
  // record that follows it: call_3 for the first command, call_7 for the second.
  const record = (type: string, payload: object) => line({ timestamp: timeOf(index++), type, payload })
  yield record('session_meta', { id: ID, cwd: '/app' })
  for (let turn = 0; ; turn++) {
    yield record('event_msg', { type: 'user_message', message: 'Mend the area.' })
    yield record('turn_context', { model: 'gpt-5', effort: 'high' })
    for (let command = 0; command < COMMANDS_PER_TURN; command++) {
      const call_id = `call_${index}`
      yield record('response_item', { type: 'reasoning', summary: [], encrypted_content: 'gAAA'.repeat(200) })
      const call = { name: 'exec_command', arguments: '{"cmd":"cat area.ts"}', call_id }
      yield record('response_item', { type: 'function_call', ...call })
      yield record('response_item', { type: 'function_call_output', call_id, output: outputOf(index) })
      const info = { last_token_usage: { total_tokens: 90_000 }, model_context_window: 272_000 }
      yield record('event_msg', { type: 'token_count', info })
    }
    const content = [{ type: 'output_text', text: answerOf(turn) }]
    // The answer is written twice, once as an event and once as a response item.
    yield record('event_msg', { type: 'agent_message', message: answerOf(turn) })
    yield record('response_item', { type: 'message', role: 'assistant', content })
  }
}

function* agyLines(): Generator<string> {
  let index = 0
  // Properties are evaluated in order, so `step_index` and the time use the same number before it
  // is raised for the next step.
  const step = (type: string, fields: object) =>
    line({ step_index: index, type, status: 'DONE', created_at: timeOf(index++), ...fields })
  for (let turn = 0; ; turn++) {
    yield step('USER_INPUT', { content: '<USER_REQUEST>\nMend the area.\n</USER_REQUEST>' })
    for (let command = 0; command < COMMANDS_PER_TURN; command++) {
      const tool_calls = [{ name: 'run_command', args: { CommandLine: 'cat area.ts' } }]
      yield step('PLANNER_RESPONSE', { model: 'gemini-high', thinking: 'I look at it first.', tool_calls })
      yield step('GENERIC', { content: outputOf(index) })
    }
    yield step('PLANNER_RESPONSE', { model: 'gemini-high', content: answerOf(turn) })
  }
}

function writeStore(path: string, bytes: number): SampleConversation {
  // The folder must exist already, because better-sqlite3 doesn't create it. A database that has
  // these tables from an earlier call makes the `CREATE TABLE` below fail.
  const db = new Database(path)
  // As OpenCode has it: whoever reads keeps nobody from writing.
  db.pragma('journal_mode = WAL')
  db.exec(`
    CREATE TABLE session (id TEXT, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
    CREATE TABLE message (id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
    CREATE TABLE part (id TEXT, message_id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
    CREATE INDEX message_session ON message (session_id);
    CREATE INDEX part_session ON part (session_id);
    INSERT INTO session VALUES ('ses_1', 'Area', '/app', NULL, 1, NULL);`)
  const addMessage = db.prepare("INSERT INTO message VALUES (?, 'ses_1', ?, ?, ?)")
  const addPart = db.prepare("INSERT INTO part VALUES (?, ?, 'ses_1', ?, ?, ?)")
  let index = 0
  let size = 0
  // Adds one message with its single part. Filling and later growing share this function and its
  // counter, so ids stay unique.
  const grow = () => {
    const id = `msg_${++index}`
    // One prompt and twenty commands make a cycle of 21 rows, so 1, 22 and 43 are prompts.
    const prompt = index % (COMMANDS_PER_TURN + 1) === 1
    // Longer outputs than elsewhere: a session of more than 10,000 rows isn't read.
    const output = outputOf(index).repeat(4)
    const state = { status: 'completed', input: { command: 'cat area.ts' }, output }
    const part = JSON.stringify(
      prompt ? { type: 'text', text: 'Mend the area.' } : { type: 'tool', tool: 'bash', state },
    )
    const message = JSON.stringify({ role: prompt ? 'user' : 'assistant', time: { created: index } })
    addMessage.run(id, index, index, message)
    addPart.run(`prt_${index}`, id, index, index, part)
    size += message.length + part.length
  }
  // A single transaction for the whole filling, as a commit for each insert would be far slower.
  // `db.transaction` only returns a function, hence the call at its end.
  db.transaction(() => {
    while (size < bytes) grow()
  })()
  // The connection stays open, because `grow` still writes through its prepared statements.
  return { id: 'ses_1', bytes: size, grow }
}
