/*
 * Runs the store's functions against real SQLite files in a temporary folder. `writer` plays
 * OpenCode: it creates the tables of one layout or both and fills them through `insert`, while the
 * functions under test get just the path of the file. `texts` and `signature` boil a read down to
 * something easy to compare. The tests go from reading and reverting in each layout, through
 * references, titles and repeated reads, to limits, missing stores and damaged ones.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { finish } from '../../disk/steps'
import { OpencodeReading } from './reading'
import {
  hasSession,
  image,
  latestPrompts,
  readSession,
  sessionsIn,
  sessionsTitled,
  toolOutput,
} from './store'
import { opencodeTurns } from './turns'

/**
 * No column but the key is constrained, so a test can insert just the fields it cares about and
 * leave the rest null.
 */
const LAYOUT_1 = `
  CREATE TABLE session (id TEXT PRIMARY KEY, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
  CREATE TABLE message (id TEXT PRIMARY KEY, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
  CREATE TABLE part (id TEXT PRIMARY KEY, message_id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);`
/**
 * Here the kind of a message and its place are the columns `type` and `seq`, where the older
 * layout has the role in `data`.
 */
const LAYOUT_2 = `
  CREATE TABLE session_v2 (id TEXT PRIMARY KEY, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
  CREATE TABLE session_message (id TEXT PRIMARY KEY, session_id TEXT, type TEXT, seq INTEGER, time_created INTEGER, time_updated INTEGER, data TEXT);`
const SPLIT_PARTS = `
  CREATE TABLE session_part (message_id TEXT, session_id TEXT, ordinal INTEGER, time_updated INTEGER, data TEXT);`

let folder: string
let path: string
/** OpenCode's own connection, which stays open while the store is read. */
let writer: Database.Database

// Each test gets a new folder and file, so no rows carry over to the next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'opencode-'))
  path = join(folder, 'opencode.db')
  writer = new Database(path)
  // With a write-ahead log, others can read the last committed state while this connection has a
  // transaction open.
  writer.pragma('journal_mode = WAL')
})
afterEach(() => {
  // The connection goes first, so that nothing holds the files when the folder is removed.
  writer.close()
  rmSync(folder, { recursive: true })
})

/**
 * Objects are stored as JSON and strings as they are, which lets a test write broken JSON by
 * passing a string.
 */
function insert(table: string, row: Record<string, unknown>): void {
  const names = Object.keys(row)
  const values = Object.values(row).map(value =>
    typeof value === 'object' && value !== null ? JSON.stringify(value) : value,
  )
  writer.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`).run(values)
}

/** The texts of the conversation as it is read; what the read answered instead when it wasn't. */
function texts(id: string): unknown {
  const read = readSession(path, id)
  if (read.kind !== 'session') return read.kind
  // One string per turn, with words for text and the kind for anything else: a picture before the
  // text "Look" gives "image,Look".
  return opencodeTurns(read.messages, read.end).map(turn =>
    turn.parts.map(part => (part.kind === 'text' ? part.text : part.kind)).join(),
  )
}
const signature = (id: string) => {
  const read = readSession(path, id)
  // Reads that end as "missing" or "too_large" carry no signature, so their kind stands in.
  return 'signature' in read ? read.signature : read.kind
}

test('layout 1: a session is read in order while OpenCode writes it', () => {
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1' })
  // Inserts a message with two parts in the reverse order of their ids, one of them with JSON that
  // breaks off.
  const say = (id: string, role: string, created: number, words: string) => {
    insert('message', {
      id,
      session_id: 'ses_1',
      time_created: created,
      time_updated: created,
      data: { role },
    })
    const part = { message_id: id, session_id: 'ses_1', time_created: created, time_updated: created }
    insert('part', { ...part, id: `prt_${id}b`, data: { type: 'text', text: words } })
    // The row is cut short like one that can't be parsed; the message must still show its other
    // part.
    insert('part', { ...part, id: `prt_${id}a`, data: '{"type": "te' })
  }
  // Both messages have the time 5 and the later id goes in first, so the expected order comes from
  // the ids.
  say('msg_b', 'assistant', 5, 'two')
  say('msg_a', 'user', 5, 'one')
  expect(texts('ses_1')).toEqual(['one', 'two'])

  const known = signature('ses_1')
  expect(readSession(path, 'ses_1', known)).toEqual({ kind: 'unchanged', signature: known })
  // Until the commit, the new message must not show to the reader, and the signature has to stay
  // the same.
  writer.exec('BEGIN IMMEDIATE')
  // Created at 4, it belongs before the two messages that were there already.
  say('msg_c', 'user', 4, 'zero')
  expect(signature('ses_1')).toBe(known)
  writer.exec('COMMIT')
  expect(texts('ses_1')).toEqual(['zero', 'one', 'two'])

  // Changes a part and leaves its message's row alone, which must be enough for a new text to be
  // read.
  writer.exec(`UPDATE part SET time_updated = 9, data = '{"type":"text","text":"2"}' WHERE id = 'prt_msg_bb'`)
  expect(texts('ses_1')).toEqual(['zero', 'one', '2'])
  // Needs no WHERE, as the table holds a single session.
  const revertTo = (id: string) =>
    writer.prepare('UPDATE session SET revert = ?').run(`{"messageID":"${id}"}`)
  expect(latestPrompts(path, 'ses_1')).toEqual([
    { text: 'zero', sentAt: 4 },
    { text: 'one', sentAt: 5 },
  ])
  // The named message goes too: without msg_a and what follows it, just "zero" from time 4 is
  // left.
  revertTo('msg_a')
  expect(latestPrompts(path, 'ses_1')).toEqual([{ text: 'zero', sentAt: 4 }])
  revertTo('msg_b')
  expect(signature('ses_1')).not.toBe(known)
  expect(texts('ses_1')).toEqual(['zero', 'one'])
  // An id that no message has takes nothing back.
  revertTo('msg_gone')
  expect(texts('ses_1')).toEqual(['zero', 'one', '2'])
})

test('while nobody writes to the store, an unchanged session is answered without opening it', () => {
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1' })
  // Without the write-ahead log, an exclusive transaction keeps readers out, which the test relies
  // on below.
  writer.pragma('journal_mode = DELETE')
  const hourAgo = new Date(Date.now() - 3_600_000)
  // `storeStamp` gives null for a file changed within the last second, so the file is made to look
  // an hour old.
  utimesSync(path, hourAgo, hourAgo)
  const known = signature('ses_1')
  writer.exec('BEGIN EXCLUSIVE')
  // The lock is held by now, so this can succeed only if the database isn't queried.
  expect(readSession(path, 'ses_1', known).kind).toBe('unchanged')
  // Without a known signature there is nothing to compare with: the read has to query the store
  // and meets the lock.
  expect(() => readSession(path, 'ses_1')).toThrow('locked')
  insert('message', { id: 'msg_1', session_id: 'ses_1', data: { role: 'user' } })
  // The commit writes to the file, so the old signature no longer spares a read.
  writer.exec('COMMIT')
  expect(readSession(path, 'ses_1', known).kind).toBe('session')
})

// Follows the references that a read hands out back to the full texts and pictures, then tries
// ones that must lead nowhere.
test('layout 1: outputs and pictures are fetched by reference, unless their message was taken back', () => {
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1' })
  const message = { session_id: 'ses_1', time_created: 1 }
  insert('message', { ...message, id: 'msg_1', data: { role: 'user' } })
  // An id with underscores and digits of its own, to show that the reference is taken apart at the
  // right place.
  insert('message', { ...message, id: 'msg_2_10', time_created: 2, data: { role: 'assistant' } })
  // The line break in the Base64 text has to come back unchanged.
  const file = { type: 'file', url: 'data:image/gif;base64,R0lG\nODlh' }
  // Long enough that the turn holds a reference to the output, which the test then follows.
  const state = { status: 'completed', output: 'x'.repeat(9000), attachments: [file] }
  const part = { session_id: 'ses_1', message_id: 'msg_2_10', time_created: 1 }
  insert('part', { ...part, id: 'prt_1', data: { type: 'text', text: 'See' } })
  insert('part', { ...part, id: 'prt_2', data: { type: 'tool', tool: 'read', state } })

  const read = readSession(path, 'ses_1')
  // The prompt has no parts and makes no turn, so the first turn is the answer. Its part 0 is the
  // text "See" and part 1 the call.
  const tool = read.kind === 'session' ? opencodeTurns(read.messages)[0]!.parts[1] : undefined
  if (tool?.kind !== 'tool') throw new Error('The call is missing.')
  const picture = tool.images![0]!.ref
  expect(toolOutput(path, 'ses_1', tool.output_ref!)).toBe(state.output)
  expect(image(path, 'ses_1', picture)).toMatchObject({ mediaType: 'image/gif', data: 'R0lG\nODlh' })
  // Part 0 is a text, and there is no part 2. Both give null instead of an error.
  expect(toolOutput(path, 'ses_1', 'msg_2_10:0')).toBeNull()
  expect(toolOutput(path, 'ses_1', 'msg_2_10:2')).toBeNull()
  // An id with a quote must be treated as a plain value and match no message.
  expect(toolOutput(path, 'ses_1', "msg_2' OR 1:1")).toBeNull()
  // The message has a single picture, which has the number 0.
  expect(image(path, 'ses_1', 'opencode:msg_2_10:1')).toBeNull()
  // A valid reference works only together with its own session.
  expect(toolOutput(path, 'ses_2', tool.output_ref!)).toBeNull()

  // Once the message is taken back, references that worked before must give null.
  writer.exec(`UPDATE session SET revert = '{"messageID":"msg_2_10"}'`)
  expect(toolOutput(path, 'ses_1', tool.output_ref!)).toBeNull()
  expect(image(path, 'ses_1', picture)).toBeNull()
})

// Both places for the parts must lead to the same conversation, so the two cases share all
// expectations.
test.each([
  ['in the message', LAYOUT_2],
  ['in a table of their own', LAYOUT_2 + SPLIT_PARTS],
])('layout 2 with the parts %s', (_, tables) => {
  writer.exec(tables)
  insert('session_v2', { id: 'ses_2' })
  // The times run against `seq`: message 1 gets 99 and message 5 gets 95. Sorting by time would
  // turn the conversation round.
  const say = (seq: number, type: string, data: object) =>
    insert('session_message', {
      id: `msg_${seq}`,
      session_id: 'ses_2',
      type,
      seq,
      time_created: 100 - seq,
      data,
    })
  // The two texts must be joined to "one\ntwo", while the file between them becomes a picture of
  // the call.
  const output = [
    { type: 'text', text: 'one' },
    { type: 'file', uri: 'data:image/png;base64,AAAA' },
    { type: 'text', text: 'two' },
  ]
  const content = [
    { type: 'text', text: 'Done' },
    { type: 'tool', name: 'read', state: { status: 'completed', content: output } },
  ]
  // With a table for the parts, the content here is empty, so that what is shown can only come
  // from that table. Message 2 also goes in before message 1.
  say(2, 'assistant', { content: tables === LAYOUT_2 ? content : [], model: { id: 'm1' } })
  say(1, 'user', { text: 'Look', files: [{ uri: 'data:image/png;base64,BBBB' }] })
  say(3, 'compaction', { status: 'completed', summary: 'All of it' })
  // A compaction that is still running must add nothing, so the expected list has four entries for
  // five messages.
  say(4, 'compaction', { status: 'running', summary: 'Not yet' })
  say(5, 'user', { text: 'More' })
  if (tables !== LAYOUT_2) {
    // The position in the list becomes the ordinal, which puts the text before the call.
    content.forEach((data, ordinal) => {
      insert('session_part', { session_id: 'ses_2', message_id: 'msg_2', ordinal, data })
    })
  }

  expect(texts('ses_2')).toEqual(['image,Look', 'Done,tool', 'compact', 'More'])
  const read = readSession(path, 'ses_2')
  expect(read.kind === 'session' && read.messages[1]!.model).toBe('m1')
  expect(toolOutput(path, 'ses_2', 'msg_2:1')).toBe('one\ntwo')
  // Pictures are counted apart from parts: the call is part 1 of msg_2, yet its picture has the
  // number 0.
  expect(image(path, 'ses_2', 'opencode:msg_2:0')?.data).toBe('AAAA')
  expect(image(path, 'ses_2', 'opencode:msg_1:0')?.data).toBe('BBBB')

  const known = signature('ses_2')
  expect(readSession(path, 'ses_2', known).kind).toBe('unchanged')
  // Answers and compactions are no prompts; the two user messages come with the oldest first.
  expect(latestPrompts(path, 'ses_2').map(({ text }) => text)).toEqual(['Look', 'More'])
  writer.exec(`UPDATE session_v2 SET revert = '{"messageID":"msg_2"}'`)
  // The time follows from `say`: 100 - 1 = 99.
  expect(latestPrompts(path, 'ses_2')).toEqual([{ text: 'Look', sentAt: 99 }])
  expect(signature('ses_2')).not.toBe(known)
  expect(texts('ses_2')).toEqual(['image,Look'])
  expect(toolOutput(path, 'ses_2', 'msg_2:1')).toBeNull()
})

// One session stands in both layouts with different titles and folders, which shows which row
// counts.
test('a store with both layouts answers each session once, the newer layout first', () => {
  writer.exec(LAYOUT_1 + LAYOUT_2)
  // A title as a terminal may show it: 37 letters and an ellipsis. It must find ses_old, whose 50
  // letters are cut to this, and ses_child, which is called exactly so.
  const cut = `${'t'.repeat(37)}…`
  const title = 't'.repeat(50)
  insert('session', { id: 'ses_old', title, directory: '/a', time_updated: 3 })
  insert('session', { id: 'ses_both', title: 'Moved', directory: '/a', time_updated: 1 })
  insert('session_v2', { id: 'ses_both', title: '100% _', directory: '/b', time_updated: 5 })
  insert('session_v2', {
    id: 'ses_child',
    title: cut,
    directory: '/a',
    parent_id: 'ses_old',
    time_updated: 7,
  })
  // The same id in both message tables; the text "new" stands only in the newer one.
  const message = { id: 'msg_1', session_id: 'ses_both', time_created: 1 }
  insert('message', { ...message, data: { role: 'user' } })
  insert('session_message', { ...message, type: 'user', seq: 1, data: { text: 'new' } })

  expect(texts('ses_both')).toEqual(['new'])
  expect(texts('ses_old')).toEqual([])
  expect(sessionsTitled(path, `OC | ${cut}`)).toEqual(['ses_child', 'ses_old'])
  // The title in full finds nothing, since a title of this length is looked for in its cut form.
  expect(sessionsTitled(path, `OC | ${title}`)).toEqual([])
  // "%" and "_" are wildcards of LIKE; here they have to stand for themselves.
  expect(sessionsTitled(path, 'OC | 100% _')).toEqual(['ses_both'])
  // This title is in the older row of ses_both, which the newer row replaces.
  expect(sessionsTitled(path, 'OC | Moved')).toEqual([])
  // With no letters before the ellipsis, every long title would fit, so none may be given.
  expect(sessionsTitled(path, 'OC | …')).toEqual([])
  // The rocket takes two UTF-16 units. A cut after 37 units leaves 36 letters and half of it,
  // which turns into U+FFFD when written as UTF-8.
  insert('session', { id: 'ses_emoji', title: `${'e'.repeat(36)}🚀 and away` })
  expect(sessionsTitled(path, `OC | ${'e'.repeat(36)}\uFFFD…`)).toEqual(['ses_emoji'])

  const ids = ['ses_old', 'ses_both', 'ses_child', "' OR 1"]
  // Newest first, 5 before 3. ses_child is missing because it has a parent, and ses_both counts
  // with its newer folder, /b.
  expect(sessionsIn(path, ['/a', '/b'], ids)).toEqual([
    { id: 'ses_both', title: '100% _', updated: 5 },
    { id: 'ses_old', title, updated: 3 },
  ])
  // Without ses_old nothing is left in /a: ses_both is in /b by its newer row, and ses_child isn't
  // at the top level.
  expect(sessionsIn(path, ['/a'], ids.slice(1))).toEqual([])
  expect(sessionsIn(path, [], ids)).toEqual([])
  // A number in place of ids goes by the time of change: 5 is past 4, while the 3 of ses_old
  // isn't.
  expect(sessionsIn(path, ['/a', '/b'], 4).map(({ id }) => id)).toEqual(['ses_both'])
})

// Writes rows with chosen times, so that what was read again can be told from what was kept from
// the read before.
test.each([
  ['message', LAYOUT_1, 'session'],
  ['session_message', LAYOUT_2, 'session_v2'],
])('rows of "%s" are read once, and again when they were written since', (table, tables, sessions) => {
  writer.exec(tables)
  insert(sessions, { id: 'ses_1' })
  const write = (number: number, time_updated: number, message: string) => {
    const id = `msg_${number}`
    // Deleting first lets a second call with the same number replace the row.
    writer.prepare(`DELETE FROM ${table} WHERE id = ?`).run(id)
    // An error shows up as text straight from the message's data, so the test needs no part rows
    // in either layout.
    const data = { role: 'assistant', error: { message } }
    const place = table === 'message' ? {} : { type: 'assistant', seq: number }
    insert(table, { id, session_id: 'ses_1', time_created: number, time_updated, data, ...place })
  }
  const reading = new OpencodeReading('ses_1')
  const shown = () => {
    finish(reading.advance(path))
    const parts = reading.answer().turns.flatMap(turn => turn.parts)
    return parts.map(part => (part.kind === 'text' ? part.text.replace('Error: ', '') : part.kind))
  }
  const now = Date.now()
  write(1, 5, 'one')
  // Written less than a second before the read, this row counts as unsettled and must be loaded
  // anew next time.
  write(2, now, 'two')
  expect(shown()).toEqual(['one', 'two'])
  // The time is still 5 and long settled, so the kept "one" stays and the new text isn't seen.
  write(1, 5, 'not read')
  write(2, now, 'written twice in one moment')
  // In layout 2, the rewrites above leave count, latest time and `seq` as they were. This extra
  // row changes the signature, without which no message would be compared.
  write(3, now + 1, 'three')
  expect(shown()).toEqual(['one', 'written twice in one moment', 'three'])
  write(1, 6, 'eins')
  // A message whose row is gone must also drop out of those kept from earlier reads.
  writer.exec(`DELETE FROM ${table} WHERE id = 'msg_2'`)
  expect(shown()).toEqual(['eins', 'three'])
})

test('a session of more than 10,000 rows or 64 MiB is not loaded', () => {
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1' })
  insert('message', { id: 'msg_1', session_id: 'ses_1', data: { role: 'user' } })
  // Adds 9,999 parts to the one message, which makes exactly 10,000 rows: still allowed.
  writer.exec(`
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 9999)
    INSERT INTO part SELECT n, 'msg_1', 'ses_1', n, n, '{}' FROM number`)
  // An empty list means that the session was read; it just has nothing to show.
  expect(texts('ses_1')).toEqual([])
  // Row 10,001 goes over the limit.
  insert('part', { id: 'one more', message_id: 'msg_1', session_id: 'ses_1' })
  expect(texts('ses_1')).toBe('too_large')

  writer.exec("DELETE FROM part WHERE id <> 'one more'")
  // This part alone has 64 MiB, and the message's own data comes on top. The rows are far below
  // their limit now, so it is the size that counts.
  writer.prepare('UPDATE part SET data = zeroblob(?)').run(64 * 1024 * 1024)
  expect(texts('ses_1')).toBe('too_large')

  // A chat asks every second, and measuring takes long.
  const reading = new OpencodeReading('ses_1')
  expect(finish(reading.advance(path))).toBe(false)
  // The session is small again, but it was measured less than a minute ago, so the next call must
  // still answer false.
  writer.exec('DELETE FROM part')
  expect(finish(reading.advance(path))).toBe(false)
  // The argument still gets the real time, since a spy calls through until it has a value to
  // return. From then on the clock stands at least 60 seconds after the measuring.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000)
  // Registered as a hook, so that the real clock returns even when the last expectation fails.
  onTestFinished(() => void vi.restoreAllMocks())
  expect(finish(reading.advance(path))).toBe(true)
})

test('a session that is back where its store was missing is told as changed', () => {
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1' })
  const reading = new OpencodeReading('ses_1')
  // `answer` resets its flag, so each look tells only of what its own `advance` found.
  const look = (store: string | null) => [finish(reading.advance(store)), reading.answer().changed]
  // The third look finds no store and drops the signature. The fourth therefore reads in full and
  // reports a change, though the rows are the same as before.
  expect([look(path), look(path), look(null), look(path)]).toEqual([
    [true, true],
    [true, false],
    [false, false],
    [true, true],
  ])
})

test('without a store, or with one of another kind, every answer is empty', () => {
  // Asks each kind of question once, to be repeated for stores that are unusable in different
  // ways.
  const emptyAnswers = (store: string | null) => {
    expect(hasSession(store, 'ses_1')).toBe(false)
    expect(readSession(store, 'ses_1')).toEqual({ kind: 'missing' })
    expect(toolOutput(store, 'ses_1', 'msg_1:0')).toBeNull()
    expect(image(store, 'ses_1', 'opencode:msg_1:0')).toBeNull()
    expect(sessionsTitled(store, 'OC | a')).toEqual([])
    expect(sessionsIn(store, ['/a'], ['ses_1'])).toEqual([])
  }
  emptyAnswers(null)
  emptyAnswers(join(folder, 'none.db'))
  const pipe = join(folder, 'pipe.db')
  // Opening a pipe that nobody writes to would block, so the answers must come without opening it.
  execFileSync('mkfifo', [pipe])
  emptyAnswers(pipe)
  // A real database this time, but without any tables yet.
  emptyAnswers(path)
  writer.exec(LAYOUT_1)
  insert('session', { id: 'ses_1', title: 'a', directory: '/a' })
  expect(hasSession(path, 'ses_1')).toBe(true)
  expect(hasSession(path, 'ses_2')).toBe(false)
  // Half of the newer layout: the older tables may be out of date.
  writer.exec('CREATE TABLE session_v2 (id TEXT)')
  // The session that was found a moment ago in the older tables must be gone from every answer.
  emptyAnswers(path)
})

test('a damaged store and one that stays locked fail the call; an id of another form never opens it', () => {
  writer.exec(LAYOUT_1)
  // As above, readers are shut out by an exclusive transaction only without the write-ahead log.
  writer.pragma('journal_mode = DELETE')
  insert('session', { id: 'ses_1' })
  writer.exec('BEGIN EXCLUSIVE')
  expect(() => hasSession(path, 'ses_1')).toThrow('locked')
  writer.exec('COMMIT')
  expect(hasSession(path, 'ses_1')).toBe(true)

  const damaged = join(folder, 'damaged.db')
  // Starts with the header of an SQLite file and goes on with filler up to 4,096 bytes, so that it
  // passes for a database at first sight.
  writeFileSync(damaged, 'SQLite format 3\0 and then nothing of the kind'.padEnd(4096, '?'))
  expect(() => readSession(damaged, 'ses_1')).toThrow()
  // The same damaged file gives no error here, which shows that an id with 65 characters after the
  // prefix is turned down beforehand.
  expect(readSession(damaged, `ses_${'a'.repeat(65)}`)).toEqual({ kind: 'missing' })
})
