/*
 * Drives CodexSessionLocator with real rollout files in a temporary Codex home, while processes,
 * open files, claims and the clock come from variables that are reset before each test. A test
 * registers starts with `start()`, puts files down with `writeRollout()` and then calls
 * `locator.poll()` itself. Matches land in `found` and abandoned watches in `givenUp`. `start()`
 * also moves the clock, so a test that needs a later time sets `now` after its last start.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { RunningProcess } from '../../agent-programs/processes/agent-processes'
import { CodexSessionLocator } from './session-locator'

const START = new Date(2026, 0, 15, 12, 0, 0).getTime()
const SECOND = 1000
const MINUTE = 60 * SECOND
const FIRST = '00000000-0000-4000-8000-000000000001'
const SECOND_ID = '00000000-0000-4000-8000-000000000002'

let folder: string
let project: string
let now: number
let claimed: Set<string>
/** By shell pid. */
let processes: Map<number, RunningProcess>
/** By Codex pid; null when they cannot be listed. */
let openFiles: Map<number, string[] | null>
let locator: CodexSessionLocator
let found: [terminalId: string, id: string][]
let givenUp: string[]

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // The locator resolves links in a watched folder before comparing it with the rollout's `cwd`.
  // Without `realpathSync`, a temp folder behind a link would make `project` differ from the
  // resolved path, and nothing would match.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'codex-')))
  project = join(folder, 'project')
  mkdirSync(project)
  now = START
  claimed = new Set()
  processes = new Map()
  openFiles = new Map()
  found = []
  givenUp = []
  // The poll interval is far longer than a test, so just the explicit `poll()` calls look for
  // files.
  locator = new CodexSessionLocator(() => folder, {
    isClaimed: id => claimed.has(id),
    findProcess: async shellPid => processes.get(shellPid) ?? null,
    heldRollouts: async pid => openFiles.get(pid) ?? null,
    // A process lives as long as it has an entry in `processes`; deleting the entry is how a test
    // ends it.
    isAlive: pid => [...processes.values()].some(process => process.pid === pid),
    now: () => now,
    pollMs: 1_000_000,
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/** A terminal in which Codex starts; its process has ten times the shell's pid. */
function start(terminalId: string, startedAt: number, shellPid?: number): () => void {
  now = startedAt
  if (shellPid !== undefined) {
    processes.set(shellPid, { pid: shellPid * 10, startedAt })
    // An empty list means the process was looked at and holds nothing, so time may decide. A null
    // would make the locator wait.
    openFiles.set(shellPid * 10, [])
  }
  return locator.watch(project, startedAt, id => found.push([terminalId, id]), {
    terminalId,
    shellPid,
    onGivenUp: () => givenUp.push(terminalId),
  })
}

function head(id: string, startedAt: number, payload: object = {}): string {
  const timestamp = new Date(startedAt).toISOString()
  const meta = { id, timestamp, cwd: project, originator: 'codex-tui', source: 'cli', ...payload }
  return JSON.stringify({ timestamp, type: 'session_meta', payload: meta })
}

function writeRollout(id: string, startedAt: number, text = `${head(id, startedAt)}\n`): string {
  const date = new Date(startedAt)
  // The day folder uses local date parts, while the timestamp inside the file is in UTC.
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(part =>
    String(part).padStart(2, '0'),
  )
  const file = join(folder, 'sessions', ...day, `rollout-x-${id}.jsonl`)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}

describe('one start in a folder', () => {
  // Both ends of the window belong to it: a delta of -2000 ms fits and -2001 does not; 30 s fits
  // and 31 s does not.
  test.each([
    ['2 s before it', -2 * SECOND, true],
    ['2.001 s before it', -2001, false],
    ['30 s after it', 30 * SECOND, true],
    ['31 s after it', 31 * SECOND, false],
  ])('gets a conversation that began %s: %j', async (_, delta, matches) => {
    start('t', START)
    writeRollout(FIRST, START + delta)
    await locator.poll()
    expect(found).toEqual(matches ? [['t', FIRST]] : [])
  })

  test('across midnight', async () => {
    const lateEvening = new Date(2026, 0, 15, 23, 59, 55).getTime()
    start('t', lateEvening)
    // Ten seconds after 23:59:55 is 00:00:05, so the file lies in the folder of the 16th, although
    // the start was on the 15th.
    writeRollout(FIRST, lateEvening + 10 * SECOND)
    await locator.poll()
    expect(found).toEqual([['t', FIRST]])
  })

  test.each<[string, object]>([
    ['of another folder', { cwd: '/elsewhere' }],
    ['of a single command', { source: 'exec' }],
    ['of a subagent', { source: { subagent: 'review' } }],
    ['of another program', { originator: 'someone_else' }],
  ])('never gets a conversation %s', async (_, payload) => {
    start('t', START)
    writeRollout(FIRST, START, `${head(FIRST, START, payload)}\n`)
    await locator.poll()
    expect(found).toEqual([])
  })

  test('looks again at a file whose first line is still being written', async () => {
    start('t', START)
    // Sixty characters cut the JSON short. The locator must not remember this result, or the
    // second poll would skip the completed file.
    writeRollout(FIRST, START, head(FIRST, START).slice(0, 60))
    await locator.poll()
    expect(found).toEqual([])
    writeRollout(FIRST, START)
    await locator.poll()
    expect(found).toEqual([['t', FIRST]])
  })

  test('waits for its process, whose own start time then counts', async () => {
    start('t', START, 7)
    const process = processes.get(7)!
    processes.delete(7)
    // This is 40 s after the watch began and so outside its window, but just 1 s after the process
    // start set below.
    writeRollout(FIRST, START + 40 * SECOND)
    await locator.poll()
    processes.set(7, { ...process, startedAt: START + 39 * SECOND })
    await locator.poll()
    expect(found).toEqual([['t', FIRST]])
  })

  test('never gets what another session has or what was found before', async () => {
    claimed.add(FIRST)
    start('t', START)
    writeRollout(FIRST, START)
    await locator.poll()
    expect(found).toEqual([])
    claimed.clear()
    await locator.poll()
    // The claim is gone and the conversation was reported by the poll before, so this new watch
    // shows that the locator's own record keeps it from being reported twice.
    start('t', START)
    await locator.poll()
    expect(found).toEqual([['t', FIRST]])
  })

  test('that was stopped gets nothing', async () => {
    start('t', START)()
    writeRollout(FIRST, START)
    await locator.poll()
    expect([found, givenUp]).toEqual([[], []])
  })
})

describe('two starts in one folder 5 s apart', () => {
  const LATER = START + 5 * SECOND

  test('get their own conversations when the processes hold them open', async () => {
    start('a', START, 1)
    start('b', LATER, 2)
    // Each began so late that time alone would give both to "b".
    openFiles.set(10, [writeRollout(FIRST, LATER + SECOND)])
    openFiles.set(20, [writeRollout(SECOND_ID, LATER + 2 * SECOND)])
    await locator.poll()
    expect(found).toEqual([
      ['a', FIRST],
      ['b', SECOND_ID],
    ])
  })

  test('get none when no process shows which is whose, not even later', async () => {
    start('a', START, 1)
    start('b', LATER, 2)
    writeRollout(FIRST, START)
    writeRollout(SECOND_ID, LATER)
    await locator.poll()
    // Ending "a" must not hand its file to "b": the first poll excluded both conversations, and an
    // exclusion lasts.
    processes.delete(1)
    await locator.poll()
    expect(found).toEqual([])
    expect(givenUp).toEqual(['a'])
  })

  test('stay apart from a start that has its conversation already', async () => {
    start('a', START, 1)
    openFiles.set(10, [writeRollout(FIRST, START)])
    await locator.poll()
    start('b', LATER, 2)
    // "b" holds nothing open, so only time could decide. The start of "a" stays on record after
    // its watch has ended and lies 5 s away, which keeps "b" from getting this file.
    writeRollout(SECOND_ID, LATER)
    await locator.poll()
    expect(found).toEqual([['a', FIRST]])
  })

  test('wait while the open files cannot be listed', async () => {
    start('a', START, 1)
    start('b', LATER, 2)
    const file = writeRollout(FIRST, START)
    // If null counted as holding nothing, time would pick "a", the start of "b" 5 s later would
    // make that ambiguous, and the conversation would be excluded before the next poll could list
    // the file.
    openFiles.set(10, null)
    await locator.poll()
    openFiles.set(10, [file])
    await locator.poll()
    expect(found).toEqual([['a', FIRST]])
  })

  test('are one when both are of the same terminal', async () => {
    start('a', START)
    // The new watch replaces the first one and its start record; otherwise the two starts would be
    // ambiguous to each other.
    start('a', LATER)
    writeRollout(FIRST, LATER)
    await locator.poll()
    expect(found).toEqual([['a', FIRST]])
  })
})

test('starts more than 10 s apart are told apart by time', async () => {
  start('a', START)
  start('b', START + 11 * SECOND)
  // At 12 s this file fits both windows, and the latest start before it, "b" at 11 s, wins. The
  // other file, at 1 s, is too early for "b". It is written second yet reported first, because
  // candidates are sorted by time.
  writeRollout(SECOND_ID, START + 12 * SECOND)
  writeRollout(FIRST, START + SECOND)
  await locator.poll()
  expect(found).toEqual([
    ['a', FIRST],
    ['b', SECOND_ID],
  ])
})

test('a watch ends with its process, or after 15 minutes without one', async () => {
  start('never runs', START, 1)
  processes.delete(1)
  start('ends', START, 2)
  start('goes on', START, 3)
  await locator.poll()
  processes.delete(2)
  // One millisecond short of the limit the watch without a process still waits; the increment
  // below reaches exactly 15 minutes, which ends it.
  now = START + 15 * MINUTE - 1
  await locator.poll()
  expect(givenUp).toEqual(['ends'])
  now++
  await locator.poll()
  expect(givenUp).toEqual(['ends', 'never runs'])

  // The limit applies to watches without a process, so this one can still get a conversation after
  // it.
  openFiles.set(30, [writeRollout(FIRST, START)])
  await locator.poll()
  expect(found).toEqual([['goes on', FIRST]])
})
