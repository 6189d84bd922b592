/*
 * Tests the way of a terminal's history to disk and back. startRun wires real shells, mirror,
 * store and TerminalHistory over one folder, so calling it twice plays a restart of the
 * application. startStore leaves the shells out and only announces output on a bus, which lets a
 * test decide what a snapshot holds and what happens while it is pending. The last cases check the
 * gate that decides whether a resume command may be typed.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../test/eventually'
import type { TerminalSnapshot } from '../../../shared/terminal'
import { TerminalEventBus } from '../terminal-event-bus'
import { linesOf, showsLine, startHost } from '../test-terminals'
import { restoreGate } from './restore-gate'
import { ScrollbackStore } from './scrollback-store'
import { TerminalHistory } from './terminal-history'

const home = homedir()

const folder = join(home, 'user-data', 'scrollback')
const SAVED_AT = new Date(2026, 2, 7, 9, 5)

beforeEach(() => rmSync(join(home, 'user-data'), { recursive: true, force: true }))

/** One run of the application: shells, mirror and history over the same folder. */
function startRun(isRemote = false) {
  const { host, mirror, openView, run } = startHost()
  const store = new ScrollbackStore(
    folder,
    host,
    mirror,
    () => new Set(['a']),
    () => isRemote,
  )
  const record = vi.fn()
  host.setHistoryProvider(new TerminalHistory(host, mirror, store, record))
  return { host, mirror, openView, run, store, record }
}

test('After a restart the history is back above the new shell, under its marker', async () => {
  const before = startRun()
  const view = await before.openView()
  before.run('seq 1 5000')
  await eventually(() => expect(linesOf(view).slice(-2)).toEqual(['5000', '$']))
  await before.store.saveDirty()
  const file = join(folder, 'a.ans')
  expect([statSync(file).mode & 0o777, statSync(folder).mode & 0o777]).toEqual([0o600, 0o700])
  // The store takes the time of saving from the file's modification time, so setting it here fixes
  // the marker's text.
  utimesSync(file, SAVED_AT, SAVED_AT)

  const after = startRun()
  // Something looks at the session's screen before its terminal is opened.
  after.mirror.attach('a')
  // An attached mirror does not count as history of this run; only a created terminal or a restore
  // does, so the file is still loaded.
  const restored = await after.openView()
  const marker = '── Restored from previous session · saved 2026-03-07 09:05 ──'
  await eventually(() =>
    expect(linesOf(restored).slice(-34, -28)).toEqual(['4999', '5000', '$', marker, '$', '']),
  )
  expect(after.record).toHaveBeenCalledWith('a', 'restored', `saved ${SAVED_AT.toISOString()}`)

  // Within the run, the mirror knows more than the file.
  after.run('echo new')
  await showsLine(restored, 'new')
  // The id stays in TerminalHistory's current set after the kill, so reopening skips the file and
  // adds no second marker.
  after.host.killTerminal('a')
  const again = await after.openView()
  expect(linesOf(again).filter(line => line.startsWith('── Restored'))).toHaveLength(1)
  expect(linesOf(again)).toContain('new')
  expect(after.record).toHaveBeenCalledOnce()

  after.host.clearTerminal('a')
  await after.store.saveDirty()
  expect(readFileSync(file, 'utf8')).not.toContain('5000')
})

test('A start adds nothing to the history unless somebody used the terminal, or it went on elsewhere', async () => {
  const markers = async ({ openView, store, run, host }: ReturnType<typeof startRun>, command?: string) => {
    const view = await openView()
    await eventually(() => expect(linesOf(view).findLast(line => line !== '')).toBe('$'))
    // Sent as restored input, this line is not taken as use of the terminal, even though it ends
    // in a newline.
    host.writeRestoredInput('a', 'echo resumed\n')
    await showsLine(view, 'resumed')
    if (command) {
      run(command)
      await showsLine(view, command.slice('echo '.length))
    }
    await store.saveDirty()
    return linesOf(view).filter(line => line.startsWith('── Restored')).length
  }
  // The count is what the view shows: the markers in the file plus one for this restore. The first
  // run finds no file and saves 0. The second shows 1 but nobody uses it, so the file keeps 0 and
  // the third shows 1 again; its command lets that be saved. The remote run shows 2 and is saved
  // without a typed command, so the last one shows 3.
  expect(await markers(startRun(), 'echo first')).toBe(0)
  expect(await markers(startRun())).toBe(1)
  expect(await markers(startRun(), 'echo second')).toBe(1)
  expect(await markers(startRun(true))).toBe(2)
  expect(await markers(startRun())).toBe(3)
})

/** A store over terminals that are only announced. */
function startStore() {
  const events = new TerminalEventBus()
  const snapshot = vi.fn(
    async (id: string): Promise<TerminalSnapshot | null> => ({
      data: `history of ${id}`,
      cols: 80,
      rows: 30,
    }),
  )
  // '../a' is listed as kept so that only the check on the id's form can hold it back.
  const store = new ScrollbackStore(
    folder,
    { events },
    { snapshot },
    () => new Set(['a', 'b', '../a']),
    () => false,
  )
  const print = (id: string) => events.emit('output', id, 'text')
  return { store, snapshot, print }
}

test('Only what changed is saved, for kept sessions, one run at a time', async () => {
  const { store, snapshot, print } = startStore()
  for (const id of ['a', 'loop', '../a', 'a']) print(id)
  const first = store.saveDirty()
  // The run has already taken its set by now, since save works synchronously up to the first
  // snapshot; b therefore waits for the next run.
  print('b')
  expect(store.saveDirty()).toBe(first)
  await first
  expect(readdirSync(folder)).toEqual(['a.ans'])
  await store.saveDirty()
  await store.saveDirty()
  expect(snapshot.mock.calls.map(([id]) => id)).toEqual(['a', 'b'])
  expect(store.load('b')).toEqual({ data: 'history of b', savedAt: expect.any(Number) })
  expect([store.load('../a'), store.load('x'.repeat(129)), store.load('loop')]).toEqual([null, null, null])
})

test('What could not be saved is saved by the next run, and a deleted session leaves nothing', async () => {
  const { store, snapshot, print } = startStore()
  const failures: unknown[] = []
  store.on('saved', error => failures.push((error as NodeJS.ErrnoException | null)?.code))
  mkdirSync(join(home, 'user-data'))
  // A file where the folder belongs makes mkdir fail before the dirty set is taken, so a stays in
  // it.
  writeFileSync(folder, 'in the way')
  print('a')
  await store.saveDirty()
  rmSync(folder)
  // A directory in the temporary file's place makes the write fail instead, after which a is
  // marked dirty again.
  mkdirSync(join(folder, 'a.ans.tmp'), { recursive: true })
  await store.saveDirty()
  rmSync(join(folder, 'a.ans.tmp'), { recursive: true })
  await store.saveDirty()
  expect(failures).toEqual(['EEXIST', 'EISDIR', undefined])
  expect(store.load('a')?.data).toBe('history of a')

  print('a')
  // The session is deleted while its snapshot is pending; forget takes it out of the running save,
  // which then drops the late data instead of writing the file anew.
  snapshot.mockImplementationOnce(async () => {
    store.forget('a')
    return { data: 'too late', cols: 80, rows: 30 }
  })
  await store.saveDirty()
  expect(existsSync(join(folder, 'a.ans'))).toBe(false)
})

test('Pruning deletes the files of sessions that are gone, and no others', () => {
  mkdirSync(folder, { recursive: true })
  const kept = ['a.ans', 'a.ans.tmp', 'notes.txt']
  for (const name of [...kept, 'gone.ans', 'gone.ans.tmp']) writeFileSync(join(folder, name), '')
  const { store } = startStore()
  store.prune()
  expect(readdirSync(folder).sort()).toEqual(kept)
  store.forget('a')
  expect(readdirSync(folder)).toEqual(['notes.txt'])
})

test('Histories whose sessions may be missing by a fault are kept where no pruning reaches them', () => {
  mkdirSync(folder, { recursive: true })
  for (const name of ['a.ans', 'lost.ans']) writeFileSync(join(folder, name), name)
  const { store } = startStore()
  const kept = store.setAside()!
  store.prune()
  expect(readFileSync(join(kept, 'lost.ans'), 'utf8')).toBe('lost.ans')
  expect(readdirSync(folder)).toEqual(['a.ans'])
  expect(store.setAside()).toBeNull()
})

// Each of the last three rows changes one condition, as one alone must block the resume.
test.each([
  [false, '', false, true],
  [true, '', false, false],
  [false, 'ls', false, false],
  [false, '', true, false],
])(
  'Input received %j, pending %j, uncertain %j: a resume command may be typed %j',
  (received, text, uncertain, allowed) => {
    const broadcast = vi.fn()
    const input = { hasReceivedInput: () => received, getPendingInput: () => ({ text, uncertain }) }
    expect(restoreGate(input, broadcast)('a')).toBe(allowed)
    expect(broadcast.mock.calls).toEqual(
      allowed
        ? []
        : [
            [
              'sessionRestoreBlocked',
              { sessionId: 'a', message: expect.stringContaining('resume was not typed') },
            ],
          ],
    )
  },
)
