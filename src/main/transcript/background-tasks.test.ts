/*
 * Checks the reader of background tasks against real files in a temporary folder, and then
 * `settleBackground` on plain objects. Small builders write transcript lines whose times are
 * seconds after a fixed start; tests append to the file and read again with the same reader, so
 * most expectations cover what an earlier read left behind as well as what is new. Subagents get
 * their own files beside the conversation. The reader and the folder are made afresh before each
 * test.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { BackgroundTask } from '../../shared/conversation/background-task'
import { BackgroundTaskReader, settleBackground } from './background-tasks'

const START = Date.parse('2026-03-01T10:00:00Z')
const iso = (seconds: number) => new Date(START + seconds * 1000).toISOString()
/**
 * One hour after the start, so ends at small offsets fall within the last day.
 */
const NOW = START + 3_600_000

let folder: string
let path: string
let reader: BackgroundTaskReader

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tasks-'))
  path = join(folder, 'conversation.jsonl')
  reader = new BackgroundTaskReader()
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The record is spread after the timestamp, and the line break at the end makes it a whole line
 * for the reader.
 */
const line = (seconds: number, record: object) =>
  `${JSON.stringify({ timestamp: iso(seconds), ...record })}\n`
const call = (seconds: number, id: string, name: string, input: object) =>
  line(seconds, { type: 'assistant', message: { content: [{ type: 'tool_use', id, name, input }] } })
/**
 * `block` adds fields to the result block itself, such as `is_error`, while `toolUseResult` sits
 * beside the message.
 */
const result = (seconds: number, id: string, toolUseResult: unknown, block: object = {}) =>
  line(seconds, {
    type: 'user',
    message: { content: [{ type: 'tool_result', tool_use_id: id, ...block }] },
    toolUseResult,
  })
const notice = (id: string, status: string, summary: string) =>
  `<task-notification>\n<task-id>${id}</task-id>\n<status>${status}</status>\n<summary>${summary}</summary>\n</task-notification>`

/** A shell that starts in the background at a time. */
const shell = (seconds: number, id: string, input: object = { command: `run ${id}` }) =>
  call(seconds, `call-${id}-${seconds}`, 'Bash', input) +
  result(seconds, `call-${id}-${seconds}`, { backgroundTaskId: id })

/**
 * Writes a subagent's transcript and, unless `meta` is null, its description file. `changed`
 * becomes the file's modification time, which decides whether the subagent is recent enough to be
 * listed; `utimesSync` takes seconds, hence the division.
 */
function subagent(id: string, meta: object | null, times: readonly number[], changed = NOW): void {
  const beside = join(folder, 'conversation', 'subagents')
  mkdirSync(beside, { recursive: true })
  const transcript = join(beside, `agent-${id}.jsonl`)
  writeFileSync(transcript, times.map(seconds => line(seconds, { type: 'user' })).join(''))
  utimesSync(transcript, changed / 1000, changed / 1000)
  if (meta) writeFileSync(join(beside, `agent-${id}.meta.json`), JSON.stringify(meta))
}

const read = () => reader.read(path, NOW)
const states = () => read().map(task => `${task.id} ${task.status}`)

test('shells run until they are reported, stopped or started again', () => {
  writeFileSync(
    path,
    shell(1, 'a', { description: ' Dev server ', command: 'npm start' }) + shell(2, 'b') + shell(3, 'c', {}),
  )
  const running = { kind: 'shell', agent: null, status: 'running', endedAt: null }
  expect(read()).toEqual([
    { id: 'a', title: 'Dev server', startedAt: iso(1), ...running },
    { id: 'b', title: 'run b', startedAt: iso(2), ...running },
    { id: 'c', title: 'Background command', startedAt: iso(3), ...running },
  ])

  // Only the notice for `a` and the second stop count. The notice for `b` is on a `remove`
  // operation, and the stop of `b` came back as an error, so `b` goes on running.
  appendFileSync(
    path,
    line(4, { type: 'queue-operation', operation: 'enqueue', content: notice('a', 'error', 'Exit 1') }) +
      line(4, { type: 'queue-operation', operation: 'remove', content: notice('b', 'completed', 'Done') }) +
      call(5, 'stop-1', 'TaskStop', { task_id: 'b' }) +
      result(6, 'stop-1', { task_type: 'local_bash', task_id: 'b' }, { is_error: true }) +
      call(7, 'stop-2', 'TaskStop', { shell_id: 'c' }) +
      result(8, 'stop-2', { task_type: 'local_bash', shell_id: 'c' }),
  )
  // Running tasks come first, then ended ones by latest end: `c` at 8 seconds before `a` at 4.
  expect(states()).toEqual(['b running', 'c cancelled', 'a failed'])
  expect(read()[1]!.endedAt).toBe(iso(8))

  // The new start at 9 seconds is later than the recorded end at 4, so that end no longer applies.
  appendFileSync(path, shell(9, 'a'))
  expect(states()).toEqual(['b running', 'a running', 'c cancelled'])
})

test('subagents run until the latest word of their end, unless they wrote after it', () => {
  writeFileSync(
    path,
    call(1, 'call-1', 'Agent', {}) +
      result(2, 'call-1', { status: 'completed' }) +
      call(1, 'call-2', 'Task', {}) +
      result(2, 'call-2', undefined, {
        content: [{ type: 'text', text: 'Async agent launched successfully.' }],
      }) +
      call(1, 'call-3', 'Task', {}) +
      result(2, 'call-3', undefined, { is_error: true, content: 'Overloaded' }),
  )
  // Its last line and the end of its call both lie at 2 seconds, and an equal time still counts as
  // ended.
  subagent('one', { description: 'Look around', agentType: 'Explore', toolUseId: 'call-1' }, [1, 2])
  // The result of `call-2` only announces a launch, so it is no end.
  subagent('two', { agentType: 'Plan', toolUseId: 'call-2' }, [1, 5])
  subagent('three', { toolUseId: 'call-3' }, [1])
  // It shares the call that ended at 2 seconds but wrote at 3, so it counts as running again.
  subagent('woken', { name: 'Helper', toolUseId: 'call-1' }, [1, 3])
  // One millisecond beyond the day that is looked back on, so it is left out.
  subagent('old', {}, [1], NOW - 24 * 3_600_000 - 1)
  // Without a description file a subagent isn't listed.
  subagent('unknown', null, [1])
  expect(read().find(task => task.id === 'one')).toEqual({
    id: 'one',
    kind: 'agent',
    title: 'Look around',
    agent: 'Explore',
    status: 'completed',
    startedAt: iso(1),
    endedAt: iso(2),
  })
  expect(read().map(task => `${task.title} ${task.status}`)).toEqual([
    'Plan running',
    'Helper running',
    'Look around completed',
    'three failed',
  ])

  // This end at 6 seconds lies after the subagent's last line at 5, so it holds. The two notices
  // arrive by different routes, a user message and an attachment.
  const ended = notice('two', 'completed', 'Agent "Plan" finished')
  appendFileSync(path, line(6, { type: 'user', message: { content: [{ type: 'text', text: ended }] } }))
  const killed = notice('woken', 'killed', 'Agent "Helper" was stopped')
  const attachment = { type: 'queued_command', commandMode: 'task-notification', prompt: killed }
  appendFileSync(path, line(7, { type: 'attachment', attachment }))
  expect(states()).toEqual(['woken cancelled', 'two completed', 'one completed', 'three failed'])
})

test('a subagent that was stopped by a call is cancelled', () => {
  // The call names the task in a short form and only the result carries the full id, so the stop
  // must be kept under both.
  const stop = call(5, 'stop', 'TaskStop', { task_id: 'short' })
  writeFileSync(path, stop + result(6, 'stop', { task_id: 'short-and-long' }))
  subagent('short-and-long', {}, [1, 6])
  expect(states()).toEqual(['short-and-long cancelled'])
})

test('half-written and damaged lines are skipped, and nothing known is lost', () => {
  const [started, launched] = shell(1, 'täsk', { description: 'Tür' }).replaceAll('täsk', 'task').split('\n')
  const bytes = Buffer.from(`${started}\n{"name":"Bash", \n[]\n${launched}\n`)
  // `ü` takes two bytes in UTF-8, so this cuts between them. The reader must hold back the
  // unfinished line and join the bytes before decoding, or the title would be damaged.
  const half = bytes.indexOf('ü') + 1
  writeFileSync(path, bytes.subarray(0, half))
  expect(read()).toEqual([])
  appendFileSync(path, bytes.subarray(half))
  expect(read()[0]!.title).toBe('Tür')
  // A record whose timestamp can't be parsed is dropped, and so is the sidechain record after it.
  appendFileSync(path, launched!.replace(iso(1), 'soon').replace('"task"', '"undated"').concat('\n'))
  appendFileSync(
    path,
    launched!.replace('{', '{"isSidechain":true,').replace('"task"', '"aside"').concat('\n'),
  )
  expect(states()).toEqual(['task running'])

  // A missing file leaves the known tasks in place; only `forget` drops them. A folder at the same
  // path yields nothing and doesn't throw.
  rmSync(path)
  expect(states()).toEqual(['task running'])
  reader.forget(path)
  expect(states()).toEqual([])
  mkdirSync(path)
  expect(states()).toEqual([])
})

test('only the end of a long transcript is read, and a replaced one is read again', () => {
  const lines = [shell(1, 'a'), shell(2, 'b'), shell(3, 'c')]
  writeFileSync(path, lines.join(''))
  // The window reaches five bytes into the last line of `a`, so that line is cut and `a` stays
  // unknown.
  reader = new BackgroundTaskReader({ window: lines[1]!.length + lines[2]!.length + 5 })
  expect(states()).toEqual(['b running', 'c running'])
  // A file shorter than what was already read counts as replaced, which clears the records.
  truncateSync(path, 0)
  expect(states()).toEqual([])
  writeFileSync(path, shell(4, 'd'))
  expect(states()).toEqual(['d running'])
})

test('a long transcript can be read ahead in steps, and read by others meanwhile', async () => {
  // Forty of these lines make about 4 MB, enough for several steps of reading.
  const filler = line(2, { type: 'user', message: { content: 'x'.repeat(100_000) } })
  writeFileSync(path, shell(1, 'a') + filler.repeat(40) + shell(3, 'b'))
  let turnsOfTheLoop = 0
  const count = setInterval(() => turnsOfTheLoop++, 0)
  await reader.prepare(path)
  clearInterval(count)
  // The timer can only fire if `prepare` gives way to the event loop while it reads.
  expect(turnsOfTheLoop).toBeGreaterThan(0)
  expect(states()).toEqual(['a running', 'b running'])

  reader = new BackgroundTaskReader()
  const preparing = reader.prepare(path)
  // This read starts while `prepare` is unfinished. Both advance the same cursor, so the read
  // takes the lines that are left, and `prepare` must then end without losing or repeating a task.
  expect(states()).toEqual(['a running', 'b running'])
  await preparing
  expect(states()).toEqual(['a running', 'b running'])
})

test('ten tasks that ended within a day are listed, the latest first', () => {
  const ended = Array.from({ length: 12 }, (_, index) => {
    const stop = { type: 'user', message: { content: notice(`t${index}`, 'completed', 'Done') } }
    // The end of `t11` lies before its start and so doesn't count; the others end at 100 to 110
    // seconds.
    return shell(index, `t${index}`) + line(index === 11 ? -86_000 : 100 + index, stop)
  })
  writeFileSync(path, ended.join(''))
  // Eleven tasks have ended, so the limit of ten drops `t0`, the earliest.
  expect(states()).toEqual(['t11 running', ...[10, 9, 8, 7, 6, 5, 4, 3, 2, 1].map(n => `t${n} completed`)])
  // The day now reaches back to 108 seconds, which keeps `t8`, right on the border, with `t9` and
  // `t10`. A running task has no such limit.
  expect(reader.read(path, START + 86_400_000 + 108_000).map(task => task.id)).toEqual([
    't11',
    't10',
    't9',
    't8',
  ])
})

const task = (id: string, status: BackgroundTask['status'], started: number): BackgroundTask => ({
  id,
  kind: id.startsWith('s') ? 'shell' : 'agent',
  title: id,
  agent: null,
  status,
  startedAt: iso(started),
  endedAt: status === 'running' ? null : iso(started + 1),
})
const known = [
  task('s1', 'running', 1),
  task('s2', 'running', 2),
  task('a1', 'running', 3),
  task('s3', 'running', 4),
  task('s0', 'completed', 0),
]
// At rest, three running shells against a count of one make the two oldest, `s1` and `s2`, lost.
// At work the same counts change nothing. Missing counts act as zeros, and a single count of three
// for four running tasks loses only `s1`. Where the screen counts more, the surplus is added up
// over the kinds: 4 − 3 shells and 3 − 1 agents give 3.
test.each([
  ['at rest', { shells: 1, agents: 1 }, true, 'a1 s3 s2:lost s1:lost s0:completed', 0],
  ['at work', { shells: 1, agents: 1 }, false, 's1 s2 a1 s3 s0:completed', 0],
  ['at rest without counts', null, true, 's3:lost a1:lost s2:lost s1:lost s0:completed', 0],
  ['with one count for all', { shells: 0, agents: 0, tasks: 3 }, true, 's2 a1 s3 s1:lost s0:completed', 0],
  ['with more on the screen', { shells: 4, agents: 3 }, true, 's1 s2 a1 s3 s0:completed', 3],
])('the screen settles what still runs: %s', (_, counts, cap, shown, moreRunning) => {
  const settled = settleBackground(known, counts, cap)
  const words = settled.tasks.map(({ id, status }) => (status === 'running' ? id : `${id}:${status}`))
  expect([words.join(' '), settled.moreRunning]).toEqual([shown, moreRunning])
})
