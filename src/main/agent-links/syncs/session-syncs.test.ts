/*
 * Runs the syncs of four agents against a made-up process table and real files and databases in a
 * temporary folder. A test arranges processes, files and what the terminals show, calls `tick` or
 * `look` by hand, and compares what came in through the callbacks. The state is shared by way of
 * variables that `beforeEach` replaces, so the fakes read them anew on each call. Time is passed
 * in as a number where a test depends on the half minute between full scans. Reports are also
 * written back as stored links, since the syncs consult those before they stay silent about
 * something already told.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { openAgyConversations } from '../../agent-programs/agy/open-conversation'
import { dayFolders } from '../../agent-programs/codex/rollouts'
import { ShownCodexConversations } from '../../agent-programs/codex/shown-conversations'
import type { ProcessRow } from '../../agent-programs/processes/process-table'
import { ClaudeSessionSync } from './claude-session-sync'
import { ShownOpencodeConversations } from './opencode-conversations'
import { RunningAgentsSync } from './running-agents-sync'

/**
 * Must end in 1: further ids are made by replacing that last digit, and without it the replacement
 * would give back this same id.
 */
const ID = '0a1b2c3d-0000-4000-8000-000000000001'
const OTHER = ID.replace(/1$/, '2')
/**
 * The start time of a process unless a test gives another, and the base that the ticks count from.
 */
const NOW = 1_800_000_000_000

/**
 * One folder per test stands in for each agent's own: Claude Code's configuration, Codex's files,
 * the locks of Antigravity and the store of OpenCode.
 */
let folder: string
let links: Map<string, Pick<TerminalSession, 'cliSessionId'>>
/** Two terminals, with the processes 10 and 20 as their shells. */
let shells: Map<number, string>
/**
 * Tests change this in place or put another array here. An empty one counts as a table that could
 * not be read, so a poll gives up on it.
 */
let table: ProcessRow[]
/**
 * Tells whether a tick really scanned: a poll that finds its mark unchanged returns before it asks
 * for the table.
 */
let tableReads: number
let reports: unknown[][]

/**
 * `start` is never called here, so the interval has no effect and a look happens only when a test
 * asks for one.
 */
const terminals = {
  intervalMs: 1000,
  storedLinks: () => links,
  ptyPids: () => shells,
  // Hands out the array itself, so a row that a test alters afterwards is seen as altered by the
  // next scan.
  processes: async () => {
    tableReads++
    return table
  },
}
/**
 * Storing the link matters: `news` repeats a finding that it has already reported for as long as
 * the stored session has no `cliSessionId`. Without it, each further scan would report the same
 * conversation again.
 */
const report = (terminalId: string, cliSessionId: string, ...more: unknown[]) => {
  reports.push([terminalId, cliSessionId, ...more])
  links.set(terminalId, { cliSessionId })
}
/** What was reported since the last call. */
const news = () => reports.splice(0)
/**
 * The start time defaults to `NOW`, so by default a process is exactly as old as the first tick at
 * `NOW`.
 */
const runs = (pid: number, ppid: number, argv = 'x', startedAt = NOW) =>
  table.push({ pid, ppid, argv, startedAt })

beforeEach(() => {
  // The temporary folder can lie behind a symlink, as on macOS. Resolving it first keeps the paths
  // made here equal to those that come back resolved.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'syncs-')))
  // Both terminals have a stored session with no conversation yet. An absent entry would differ:
  // `news` repeats a finding only for a session that exists and has no id.
  links = new Map([
    ['a', {}],
    ['b', {}],
  ])
  shells = new Map([
    [10, 'a'],
    [20, 'b'],
  ])
  table = []
  // These rows keep the table from being empty, which would end a poll early. The shells hang
  // below 5, which has no row, so a walk upwards ends there.
  runs(1, 0)
  runs(10, 5)
  runs(20, 5)
  tableReads = 0
  reports = []
})
afterEach(() => rmSync(folder, { recursive: true }))

describe('Claude Code', () => {
  let sync: ClaudeSessionSync
  let alive: Set<number>
  let startedAt: number

  beforeEach(() => {
    mkdirSync(join(folder, 'sessions'))
    // Filled by `says`; a test deletes a number to let that process die while its state file
    // stays.
    alive = new Set()
    sync = new ClaudeSessionSync({
      ...terminals,
      configDir: () => folder,
      isAlive: pid => alive.has(pid),
      onConversation: (terminalId, id, _folder, at) => {
        startedAt = at
        report(terminalId, id)
      },
    })
  })

  // Writes the state file that a Claude Code process keeps, and marks the process as alive. `more`
  // is spread last and so wins over the rest, even over `pid`: `says(11, ID, { pid: 14 })` writes
  // 11.json with 14 inside.
  function says(pid: number, sessionId: string, more: object = {}): void {
    const file = join(folder, 'sessions', `${pid}.json`)
    const state = { startedAt: NOW, kind: 'interactive', status: 'idle' }
    writeFileSync(file, JSON.stringify({ pid, sessionId, ...state, ...more }))
    // Two changes can have the same time.
    utimesSync(file, 1, 1)
    alive.add(pid)
  }

  // The second tick finds nothing new. The switch to another conversation comes from the state
  // file alone, which is why the table is still read only once after three ticks.
  test('is followed from one conversation to the next, with one look at the process table', async () => {
    runs(11, 10, 'claude')
    says(11, ID)
    await sync.tick()
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
    says(11, OTHER)
    await sync.tick()
    expect(news()).toEqual([['a', OTHER]])
    expect(tableReads).toBe(1)
  })

  // Process 11 has a state file, so the hook's word for terminal a is ignored. Terminal b has
  // none, so there the hook is believed.
  test('is followed by what its hook tells, unless it tells itself', async () => {
    runs(11, 10, 'claude')
    says(11, ID)
    await sync.tick()
    await sync.noteChange('a', OTHER, null)
    await sync.noteChange('b', OTHER, null)
    expect(news()).toEqual([
      ['a', ID],
      ['b', OTHER],
    ])
  })

  test('was started before its first questions were answered', async () => {
    runs(11, 10, 'claude')
    says(11, ID, { startedAt: NOW + 60_000 })
    await sync.tick()
    // The state file says 60 seconds after `NOW` and the process table says `NOW`. A difference
    // below 5000 shows that the time handed on is not the one in the file.
    expect(startedAt - NOW).toBeLessThan(5000)
  })

  test('is believed before its conversation has a file, unless it is a version that may tell another id', async () => {
    runs(11, 10, 'claude')
    // `JSON.stringify` leaves out a key whose value is undefined, so the file has no status at
    // all. The id then counts only once a transcript of that name exists.
    says(11, OTHER, { status: undefined })
    await sync.tick()
    expect(news()).toEqual([])
    const project = join(folder, 'projects', '-my-app')
    mkdirSync(project, { recursive: true })
    writeFileSync(join(project, `${OTHER}.jsonl`), '')
    await sync.tick()
    expect(news()).toEqual([['a', OTHER]])
  })

  // In terminal a, 13 runs below 11, and the upper one counts while it lives. In b, 21 and 22 are
  // siblings, so neither is chosen. 30 has no shell above it. When 11 and 21 die, 13 and 22 are
  // the ones left.
  test('is told apart from what runs below, beside and outside of the terminal', async () => {
    runs(11, 10, 'claude')
    runs(12, 11)
    runs(13, 12, 'claude')
    says(13, OTHER)
    says(11, ID)
    runs(21, 20, 'claude')
    runs(22, 20, 'claude')
    says(21, ID)
    says(22, OTHER)
    runs(30, 1, 'claude')
    says(30, ID)
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
    alive.delete(11)
    alive.delete(21)
    await sync.tick()
    // Sorted, because the order in which the two terminals are reported is not part of the rule.
    expect(news().sort()).toEqual([
      ['a', OTHER],
      ['b', OTHER],
    ])
  })

  test.each([
    ['runs without a person', { kind: 'background' }],
    ['names no conversation', { sessionId: '' }],
    ['lies too deep', { pid: 14 }],
  ])('is passed over when it %s', async (_, more) => {
    // A chain below shell 10: 14 is four steps away from it, by way of 13, 12 and 11.
    for (const pid of [11, 12, 13, 14]) runs(pid, pid - 1)
    // `says` marks only 11 as alive. Without this line the case of 14 would be passed over for
    // being dead and would prove nothing about depth.
    alive.add(14)
    says(11, ID, more)
    // Cut off in the middle, as when it is read while being written. It must not make the look
    // fail.
    writeFileSync(join(folder, 'sessions', '12.json'), '{"pid":12,')
    await sync.tick()
    expect(news()).toEqual([])
  })

  // The link set by hand holds while the same process runs. Three things make the conversation
  // news again: another start time in the state file, a call of `forget`, and a stored link that
  // has been emptied.
  test('does not win over a link made by hand until it is started again', async () => {
    runs(11, 10, 'claude')
    says(11, ID)
    await sync.tick()
    links.set('a', { cliSessionId: OTHER })
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
    says(11, ID, { startedAt: NOW + 1 })
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
    links.set('a', { cliSessionId: OTHER })
    sync.forget('a')
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
    links.set('a', {})
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
  })

  // The file says `NOW` but the process began a minute later, so the file was left by an earlier
  // process with that number. A file dated one second after the start, 61_000 against 60_000, is
  // accepted.
  test('leaves nothing to the process that gets its number after it was killed', async () => {
    says(11, ID)
    runs(11, 10, 'claude', NOW + 60_000)
    await sync.tick()
    expect(news()).toEqual([])
    says(11, OTHER, { startedAt: NOW + 61_000 })
    await sync.tick()
    expect(news()).toEqual([['a', OTHER]])
  })

  // The failed reading must not be remembered as proof that 11 runs outside the terminals, or the
  // second tick would find nothing.
  test('is looked for again after a process table that could not be read', async () => {
    says(11, ID)
    const whole = table
    table = []
    await sync.tick()
    table = whole
    runs(11, 10, 'claude')
    await sync.tick()
    expect(news()).toEqual([['a', ID]])
  })
})

describe('Codex', () => {
  let sync: RunningAgentsSync
  let open: Record<number, string[]>
  let untold: string[][]
  /** What each terminal shows: its title, and the last message on its screen. */
  let screens: Record<string, [title: string, message: string | null]>

  beforeEach(() => {
    open = {}
    untold = []
    screens = {}
    const shown = {
      title: (id: string) => screens[id]?.[0],
      message: (id: string) => screens[id]?.[1] ?? null,
    }
    sync = new RunningAgentsSync('codex', new ShownCodexConversations(() => folder, shown), {
      ...terminals,
      openFiles: async pid => ({ cwd: '/my/app', files: open[pid] ?? [] }),
      onConversation: (terminalId, id, command, folder) => report(terminalId, id, command, folder),
      onUntold: (terminalId, command) => untold.push([terminalId, command]),
    })
  })

  // Writes the first line of a rollout file and lets the process hold that file open. `open[pid]`
  // becomes a new array each time, so whoever shares the old one does not see the addition.
  function writes(pid: number, id: string, source: unknown = 'cli', cwd = '/my/app'): void {
    const payload = { id, timestamp: new Date(NOW).toISOString(), cwd, source }
    const [, today] = dayFolders(folder, NOW)
    mkdirSync(today!, { recursive: true })
    const file = join(today!, `rollout-${id}.jsonl`)
    writeFileSync(file, `${JSON.stringify({ type: 'session_meta', payload })}\n`)
    open[pid] = [...(open[pid] ?? []), file]
  }

  test('is found by the conversation that it writes, behind the interpreter that started it', async () => {
    runs(11, 10, 'node /usr/bin/codex -m o3')
    runs(12, 11, '/usr/lib/codex/codex -m o3')
    await sync.tick(NOW)
    expect(news()).toEqual([])
    // A rollout of a subagent is held by the same process, and must not be taken for the
    // conversation in the terminal.
    writes(12, OTHER, { subagent: 'review' })
    writes(12, ID)
    await sync.tick(NOW + 10_000)
    expect(news()).toEqual([['a', ID, 'codex -m o3', '/my/app']])

    // The last scan was at `NOW + 10_000`, so 29_999 ms have gone by, one short of the default of
    // 30_000: no third reading. The tick at `NOW + 40_000` reaches the limit.
    await sync.tick(NOW + 39_999)
    expect(tableReads).toBe(2)
    open = {}
    writes(12, OTHER)
    await sync.tick(NOW + 40_000)
    expect(news()).toEqual([['a', OTHER, 'codex -m o3', '/my/app']])
  })

  // The id comes from the arguments here, as no rollout is open. The command drops `resume`, the
  // id, `--last` and the image, but keeps `--yolo`. `exec` runs without a screen, and in the last
  // case the program is vim.
  test.each([
    [`codex --yolo resume ${ID} --last -i a.png`, [['a', ID, 'codex --yolo', '/my/app']]],
    [`codex exec resume ${ID}`, []],
    [`vim codex resume ${ID}`, []],
  ])('%j shows a conversation before it writes to it: %j', async (argv, found) => {
    runs(11, 10, argv)
    await sync.tick(NOW)
    expect(news()).toEqual(found)
  })

  describe('where all share a server', () => {
    const SERVER = 90
    const THIRD = ID.replace(/1$/, '3')
    let sent: number

    beforeEach(() => {
      sent = 0
      mkdirSync(join(folder, 'thread-writer-locks'))
      runs(11, 10, 'codex')
      runs(12, 11, '/opt/codex app-server --listen unix://')
      runs(21, 20, 'codex')
    })

    /** The server writes a conversation down, and holds its file. */
    function keeps(id: string, name: string | null, messages: string[], cwd?: string): void {
      writeFileSync(join(folder, 'thread-writer-locks', `${id}.lock`), '')
      if (name !== null) add('session_index.jsonl', { id, thread_name: name })
      for (const text of messages) add('history.jsonl', { session_id: id, ts: ++sent, text })
      writes(SERVER, id, 'cli', cwd)
      // Repeated after each `writes`, which replaced the server's array. Process 12, below the
      // Codex in terminal a, thus holds the same files as the server, so open files do not tell
      // whose conversation is whose.
      open[12] = open[SERVER]!
    }
    const add = (file: string, record: object) =>
      appendFileSync(join(folder, file), `${JSON.stringify(record)}\n`)
    // Ticks at the same time again and again, so the half minute never runs out and only a changed
    // mark leads to another scan. The result has just what is new: `{}` means no news, while
    // earlier links remain.
    const found = async () => {
      await sync.tick(NOW)
      return Object.fromEntries(news().map(([terminal, id]) => [terminal, id]))
    }

    // A name may itself contain the separator of the title. `THIRD` has the same name but another
    // folder, so it does not compete. Further down, title and message are cut short and wrapped,
    // and still have to match the whole text.
    test('each is found by the name in its title, or by its message until it has one', async () => {
      screens = { a: ['app', null], b: ['[ ! ] Action Required | Mend | the menu | app', 'mend it'] }
      expect(await found()).toEqual({})
      keeps(OTHER, 'Mend | the menu', ['mend it'])
      keeps(THIRD, 'Mend | the menu', ['mend that'], '/other/place')
      expect(await found()).toEqual({ b: OTHER })
      screens['a'] = ['⠇ tidy up every folder of this... | app', 'tidy up every folder\nof this and th…']
      keeps(ID, null, ['tidy up every folder of this and that'])
      expect(await found()).toEqual({ a: ID })
      // Where no messages are kept, the name has to do.
      screens['a'] = ['Alone | app', 'whatever it was']
      keeps(ID.replace(/1$/, '4'), 'Alone', [])
      expect(await found()).toEqual({ a: ID.replace(/1$/, '4') })
    })

    // Both conversations contain 'first', but only in `ID` is it the last message. Later, terminal
    // b shows 'first' too: `ID` belongs to a and `OTHER` ended with 'second', which leaves
    // `THIRD`.
    test('of those with one name, each has the one whose last message it shows, also after a new one was begun', async () => {
      screens = { a: ['Same | app', 'first'], b: ['Same | app', 'second'] }
      keeps(ID, 'Same', ['first'])
      keeps(OTHER, 'Same', ['first', 'second'])
      expect(await found()).toEqual({ a: ID, b: OTHER })
      screens['b'] = ['app', null]
      expect(await found()).toEqual({})
      screens['b'] = ['Same | app', 'first']
      keeps(THIRD, 'Same', ['first'])
      expect(await found()).toEqual({ b: THIRD })
    })

    test('what was begun while it looked is found by one more look', async () => {
      screens = { a: ['Mend it | app', 'Mend it'] }
      // A second `tick` would only return the promise of the look under way. `look` waits for that
      // one and then begins its own, and one report comes out of the two.
      const looks = [sync.tick(), sync.look()]
      keeps(ID, null, ['Mend it'])
      await Promise.all(looks)
      expect(news().map(([terminal, id]) => [terminal, id])).toEqual([['a', ID]])
    })

    // Both screens are alike. The arguments of 11 tie `ID` to terminal a, so b has the fork,
    // although that has no message of its own.
    test('a fork is found before its first message, and its origin stays where it is', async () => {
      screens = { a: ['Same | app', 'go on'], b: ['Same | app', 'go on'] }
      keeps(ID, 'Same', ['go on'])
      table.find(({ pid }) => pid === 11)!.argv = `codex resume ${ID}`
      keeps(OTHER, 'Same', [])
      expect(await found()).toEqual({ a: ID, b: OTHER })
    })

    test('a new one is shown before its first message, unless another Codex may have begun it', async () => {
      // Makes a conversation of which there is only the lock, dated some seconds before or after
      // the real clock. `utimesSync` takes seconds, hence the division.
      const begins = (id: string, seconds: number) => {
        const lock = join(folder, 'thread-writer-locks', `${id}.lock`)
        writeFileSync(lock, '')
        utimesSync(lock, Date.now() / 1000 + seconds, Date.now() / 1000 + seconds)
      }
      screens = { a: ['Mend it | app', 'mend it'], b: ['app', null] }
      begins(THIRD, -1)
      keeps(ID, 'Mend it', ['mend it'])
      expect(await found()).toEqual({ a: ID })
      begins(OTHER, 1)
      screens['a'] = ['app', null]
      expect(await found()).toEqual({ a: OTHER })
      keeps(OTHER, 'Test it', ['test it'])
      screens['a'] = ['Test it | app', 'test it']
      expect(await found()).toEqual({})
      // Two new locks at once fit equally well, so neither is reported.
      begins(ID.replace(/1$/, '5'), 1)
      begins(ID.replace(/1$/, '6'), 1)
      screens['a'] = ['app', null]
      expect(await found()).toEqual({})
    })

    test('the same one is told again of a Codex that was started later', async () => {
      screens = { a: ['Mend it | app', 'mend it'] }
      keeps(ID, 'Mend it', ['mend it'])
      expect(await found()).toEqual({ a: ID })
      links.set('a', { cliSessionId: ID })
      // Another process number makes another `processKey`, so the same id is news although the
      // link already holds it. At the tick after that, the process is the same again and nothing
      // is said.
      table.find(({ pid }) => pid === 11)!.pid = 13
      await sync.tick(NOW + 30_000)
      expect(news()).toHaveLength(1)
      await sync.tick(NOW + 60_000)
      expect(news()).toEqual([])
    })

    // With two conversations and two screens alike, nothing is guessed, and `onUntold` names both
    // terminals. Once `OTHER` has a further message and b shows it, only `ID` still ends with what
    // a shows.
    test('where two remain possible, the next message decides', async () => {
      screens = { a: ['Same | app', 'go on'], b: ['Same | app', 'go on'] }
      keeps(ID, 'Same', ['go on'])
      keeps(OTHER, 'Same', ['go on'])
      table.find(({ pid }) => pid === 11)!.argv = 'codex -m o3 resume --last'
      expect(await found()).toEqual({})
      expect(untold).toEqual([
        ['a', 'codex -m o3'],
        ['b', 'codex'],
      ])
      add('history.jsonl', { session_id: OTHER, ts: ++sent, text: 'and now this' })
      screens['b'] = ['Same | app', 'and now this']
      expect(await found()).toEqual({ a: ID, b: OTHER })
    })

    test('one that was given the same task as others before has the conversation that began with it', async () => {
      screens = { a: ['Same | app', 'go on'] }
      keeps(ID, 'Same', ['go on'])
      keeps(THIRD, 'Same', ['go on'])
      // The messages before this have the times 1 and 2, long before the process began. From here
      // on they come after it: the next one gets 1_800_000_001 seconds against a start at
      // 1_800_000_000.
      sent = NOW / 1000
      keeps(OTHER, 'Same', ['go on'])
      expect(await found()).toEqual({ a: OTHER })
    })

    // 'go on' is also in `ID`, which the terminal already has, so nothing changes. 'no' is only in
    // `THIRD`, so that one must have been resumed.
    test('one that shows something earlier keeps its conversation, and leaves it for one that somebody resumed', async () => {
      keeps(THIRD, 'Same', ['no', 'go on'])
      keeps(ID, 'Same', ['yes', 'go on', 'stop'])
      screens['a'] = ['Same | app', 'stop']
      expect(await found()).toEqual({ a: ID })
      screens['a'] = ['Same | app', 'go on']
      expect(await found()).toEqual({})
      screens['a'] = ['Same | app', 'no']
      expect(await found()).toEqual({ a: THIRD })
    })
  })
})

describe('Antigravity', () => {
  let sync: RunningAgentsSync
  let open: Record<number, string[]>
  let presence: string

  beforeEach(() => {
    presence = join(folder, 'presence')
    open = {}
    // The folder is given through a symlink, while the open locks are named by either path. The
    // two match only when they are resolved.
    const conversations = openAgyConversations(() => join(folder, 'link'))
    sync = new RunningAgentsSync('agy', conversations, {
      ...terminals,
      openFiles: async pid => ({ cwd: null, files: open[pid] ?? [] }),
      onConversation: (terminalId, id, command) => report(terminalId, id, command),
    })
    symlinkSync(folder, join(folder, 'link'))
  })

  test('is found by the lock that it holds, when locks come and go and every half minute', async () => {
    runs(11, 10, 'agy --model x')
    runs(21, 20, 'agy')
    runs(22, 20, 'agy --print hello')
    await sync.tick(NOW)
    // Without the folder of locks there is no mark, and the poll ends before it reads the
    // processes.
    expect(tableReads).toBe(0)

    mkdirSync(presence)
    // The id is reported in lower case however the lock spells it. 21 holds two locks, so its
    // conversation can't be told, and 22 is not interactive.
    open[11] = [join(presence, `${ID.toUpperCase()}.lock`), '/dev/null']
    open[21] = [join(presence, `${ID}.lock`), join(folder, 'link', 'presence', `${OTHER}.lock`)]
    open[22] = [join(presence, `${ID}.lock`)]
    await sync.tick(NOW)
    expect(news()).toEqual([['a', ID, 'agy --model x']])

    // Only the open files change, not the folder, so the mark stays the same. The change is
    // noticed when the half minute is over, and not 1 ms before.
    open[21]!.shift()
    await sync.tick(NOW + 29_999)
    expect(tableReads).toBe(1)
    await sync.tick(NOW + 30_000)
    expect(news()).toEqual([['b', OTHER, 'agy']])
    writeFileSync(join(presence, 'new'), '')
    // Gives the folder a time that surely differs from the last one, so the mark changes and the
    // scan comes just 1 ms after the one before.
    utimesSync(presence, 1, 1)
    await sync.tick(NOW + 30_001)
    expect(tableReads).toBe(3)
    // At the end, it doesn't count that nothing seems to have changed.
    await sync.look(true)
    expect(tableReads).toBe(4)
  })

  // `news` keeps the last finding of each terminal, here that of 12. If both went through, each
  // scan would differ from the last report and the link would flip back and forth for three
  // minutes' worth of ticks.
  test('two in one terminal do not take turns', async () => {
    mkdirSync(presence)
    runs(11, 10, 'agy')
    runs(12, 10, 'agy')
    open = { 11: [join(presence, `${ID}.lock`)], 12: [join(presence, `${OTHER}.lock`)] }
    for (const minutes of [0, 1, 2]) await sync.tick(NOW + minutes * 60_000)
    expect(news()).toEqual([['a', OTHER, 'agy']])
  })
})

describe('OpenCode', () => {
  let sync: RunningAgentsSync
  let db: Database.Database
  let store: string
  let titles: Record<string, string>
  /** What stands in the panels on each terminal's screen. */
  let panels: Record<string, string[]>
  let open: Record<number, string[]>
  /** The terminals in which one waits for the first message. */
  let waiting: string[]

  beforeEach(() => {
    mkdirSync(join(folder, 'opencode'))
    // The folder's name counts: of several open databases, the one with `/opencode/` in its path
    // is preferred.
    store = join(folder, 'opencode', 'opencode.db')
    db = new Database(store)
    db.exec(`
      CREATE TABLE session (id TEXT PRIMARY KEY, title TEXT, directory TEXT, parent_id TEXT, time_updated INTEGER, revert TEXT);
      CREATE TABLE message (id TEXT, session_id TEXT, time_created INTEGER, time_updated INTEGER, data TEXT);
      CREATE TABLE part (id TEXT, message_id TEXT, session_id TEXT, time_created INTEGER, data TEXT);`)
    titles = {}
    panels = {}
    open = {}
    const shown = { title: (id: string) => titles[id], messages: (id: string) => panels[id] ?? [] }
    const openFiles = async (pid: number) => ({ cwd: '/my/app', files: open[pid] ?? [] })
    // `store` is read on each call, so a test can point the default elsewhere. `openFiles` goes to
    // both: the sync asks for an agent's own files, the conversations for those of a private
    // server.
    const conversations = new ShownOpencodeConversations(() => store, shown, openFiles)
    sync = new RunningAgentsSync('opencode', conversations, {
      ...terminals,
      openFiles,
      onConversation: (terminalId, id, command) => report(terminalId, id, command),
      onNew: terminalIds => {
        waiting = [...terminalIds]
      },
    })
  })
  afterEach(() => db.close())

  const keeps = (
    id: string,
    title: string,
    updated = NOW,
    directory = '/my/app',
    parent: string | null = null,
  ) =>
    db.prepare('INSERT INTO session VALUES (?, ?, ?, ?, ?, NULL)').run(id, title, directory, parent, updated)

  // On the home screen the session from the arguments stands. Then the title names 'Second', which
  // three sessions have: one lies in another folder and one has a parent, which leaves `ses_2`.
  // The changed title caused the second scan, the half minute the third.
  test('is found by the title that its terminal shows, in place of the session it was started with', async () => {
    keeps('ses_1', 'First')
    keeps('ses_2', 'Second')
    keeps('ses_3', 'Second', NOW, '/elsewhere')
    keeps('ses_4', 'Second', NOW, '/my/app', 'ses_2')
    runs(11, 10, 'opencode -m x -s ses_1')
    titles['a'] = 'OpenCode'
    await sync.tick(NOW)
    expect(news()).toEqual([['a', 'ses_1', 'opencode -m x']])
    titles['a'] = 'OC | Second'
    await sync.tick(NOW)
    expect(news()).toEqual([['a', 'ses_2', 'opencode -m x']])
    await sync.tick(NOW + 29_999)
    expect(tableReads).toBe(2)
    await sync.tick(NOW + 30_000)
    expect(tableReads).toBe(3)
    expect(news()).toEqual([])
    expect(waiting).toEqual([])
  })

  // The home screen alone would still mean `ses_1`, but the title seen earlier shows that the
  // session had been on screen, so leaving it means a new beginning. The third tick proves that
  // this is remembered: a scan that finds nothing keeps the last known session and title.
  test('waits for a first message once somebody has begun anew in the session that it was started with', async () => {
    keeps('ses_1', 'First')
    runs(11, 10, 'opencode -s ses_1')
    titles['a'] = 'OC | First'
    await sync.tick(NOW)
    expect(waiting).toEqual([])
    titles['a'] = 'OpenCode'
    await sync.tick(NOW)
    expect(waiting).toEqual(['a'])
    await sync.tick(NOW + 30_000)
    expect(waiting).toEqual(['a'])
  })

  // There are no messages, so only the time of the last change can decide. A change 1000 ms before
  // the process began still counts as since the start, one 9000 ms before does not.
  test.each([
    ['one changed since the start', [NOW - 9000, NOW - 1000], 'ses_2'],
    ['none changed since the start', [NOW - 9000, NOW - 9000], undefined],
    ['both changed since the start', [NOW, NOW], undefined],
  ])('of two sessions with the same title, %s', async (_, [first, second], expected) => {
    keeps('ses_1', 'Same', first)
    keeps('ses_2', 'Same', second)
    runs(11, 10, 'opencode')
    titles['a'] = 'OC | Same'
    await sync.tick(NOW)
    expect(news().map(([, session]) => session)).toEqual(expected ? [expected] : [])
  })

  describe('where several sessions have one title', () => {
    // `sent` serves as id and as time of the message. The session's own time has to move too,
    // because prompts are read again only when it differs from the one they were kept with.
    const says = (session: string, text: string) => {
      const id = `msg_${++sent}`
      const [message, part] = [{ role: 'user' }, { type: 'text', text }].map(data => JSON.stringify(data))
      db.prepare('INSERT INTO message VALUES (?, ?, ?, ?, ?)').run(id, session, sent, sent, message)
      db.prepare('INSERT INTO part VALUES (?, ?, ?, ?, ?)').run(id, id, session, sent, part)
      db.prepare('UPDATE session SET time_updated = ? WHERE id = ?').run(NOW + sent, session)
    }
    const found = async () => {
      // `sent` only grows, so each call lies at least 30_000 ms after the one before and scans
      // whether or not the mark changed.
      await sync.tick(NOW + 30_000 * ++sent)
      return Object.fromEntries(news().map(([terminal, id]) => [terminal, id]))
    }
    let sent: number

    beforeEach(() => {
      sent = 0
      // Here the OpenCode is itself the process of the terminal, as when a shell has given way to
      // it, so no shell is looked for above it.
      shells.set(21, 'b')
      runs(11, 10, 'opencode')
      runs(21, 5, 'opencode')
      titles = { a: 'OC | Same', b: 'OC | Same' }
      // Dated before the processes began, so a session counts as changed since then only after
      // `says` has touched it.
      for (const id of ['ses_1', 'ses_2', 'ses_3']) keeps(id, 'Same', NOW - 9000)
    })

    test('each terminal has the one whose last message it shows, also after a new one was begun', async () => {
      says('ses_1', 'mend it')
      says('ses_2', 'mend it')
      says('ses_2', 'and test it')
      // The lowest panel that matches a known prompt decides. In a, the output that merely ends in
      // 'and test it' is skipped and 'mend it' remains. In b, 'No connection' is skipped and the
      // wrapped message is recognized.
      panels = { a: ['mend it', '$ ls\n\nand test it'], b: ['mend it', 'and test\nit', 'No connection'] }
      expect(await found()).toEqual({ a: 'ses_1', b: 'ses_2' })
      says('ses_3', 'mend it')
      titles['b'] = 'OpenCode'
      panels['b'] = []
      expect(await found()).toEqual({})
      titles['b'] = 'OC | Same'
      panels['b'] = ['mend it']
      expect(await found()).toEqual({ b: 'ses_3' })
    })

    test('where two remain possible, the next message decides, and a link stays until then', async () => {
      says('ses_1', 'go on')
      says('ses_2', 'go on')
      panels = { a: ['go on'], b: ['go on'] }
      expect(await found()).toEqual({})
      says('ses_2', 'stop')
      panels['b'] = ['go on', 'stop']
      expect(await found()).toEqual({ a: 'ses_1', b: 'ses_2' })
      panels['b'] = []
      says('ses_3', 'go on')
      // The empty result means that nothing was reported: b shows no message to go by, and a stays
      // with `ses_1` although `ses_3` now ends the same way.
      expect(await found()).toEqual({})
    })

    test('one that was given the same task as others before has the session that began with it', async () => {
      says('ses_1', 'go on')
      says('ses_2', 'go on')
      // The two earlier messages have the times 1 and 2. The next one gets `NOW + 1`, just after
      // the process began, and that sets `ses_3` apart.
      sent = NOW
      says('ses_3', 'go on')
      panels = { a: ['go on'] }
      expect(await found()).toEqual({ a: 'ses_3' })
    })

    // Without a title, the sessions changed since the start are considered, but a recent change
    // alone is not enough: `ses_1` is reported only when its message stands on the screen.
    test('without a title, only a message on the screen tells', async () => {
      titles = { a: 'OpenCode', b: 'OpenCode' }
      says('ses_1', 'mend it')
      expect(await found()).toEqual({})
      panels['b'] = ['mend it']
      expect(await found()).toEqual({ b: 'ses_1' })
      panels['b'] = []
      expect(await found()).toEqual({})
    })
  })

  // Both lead to `ses_1`, one by its title and one by its arguments. The first in the order of the
  // processes gets it and the other is left without, until the first is gone.
  test('a session belongs to one terminal', async () => {
    keeps('ses_1', 'One')
    shells.set(21, 'b')
    runs(11, 10, 'opencode')
    runs(21, 5, 'opencode -s ses_1')
    titles['a'] = 'OC | One'
    await sync.tick(NOW)
    expect(news()).toEqual([['a', 'ses_1', 'opencode']])
    table = table.filter(row => row.pid !== 11)
    await sync.tick(NOW + 60_000)
    expect(news()).toEqual([['b', 'ses_1', 'opencode']])
  })

  test.each<[argv: string, holder: number | null, found: boolean]>([
    ['opencode -s ses_1', 11, true],
    ['opencode -s ses_1', null, false],
    ['opencode -s ses_1 --server http://x', null, false],
    ['opencode -s ses_1 --standalone', null, false],
    ['opencode -s ses_1 --standalone', 12, true],
  ])('%j with its store open in process %j', async (argv, holder, found) => {
    keeps('ses_1', 'One')
    const moved = store
    // The default now points to a file that does not exist, while `db` still writes to the old
    // one. The session can be found only through a process that has the old store open.
    store = join(folder, 'none.db')
    runs(11, 10, argv)
    runs(12, 11, 'opencode serve --stdio')
    // The other database comes first in the list, so taking simply the first one would miss the
    // session.
    if (holder) open[holder] = ['/tmp/other.db', moved]
    // Needed for a look to happen at all: with no default store, the mark is null unless some
    // terminal has a title of OpenCode.
    titles['a'] = 'OpenCode'
    await sync.tick(NOW)
    expect(news()).toEqual(found ? [['a', 'ses_1', expect.any(String)]] : [])
  })

  test('a store that cannot be read is a warning, and no end', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    runs(11, 10, 'opencode')
    titles['a'] = 'OC | One'
    // The table lacks the columns that are asked for, so the query throws in the middle of a poll.
    db.exec('DROP TABLE session; CREATE TABLE session (id TEXT)')
    await sync.tick(NOW)
    // The name in the warning is built from the agent's. `tick` catches the error and clears the
    // look under way, so the later tick can run and find the session.
    expect(warn).toHaveBeenCalledWith('[OpencodeSessionSync] sync failed:', expect.any(Error))
    warn.mockRestore()
    db.exec(
      'DROP TABLE session; CREATE TABLE session (id, title, directory, parent_id, time_updated, revert)',
    )
    keeps('ses_1', 'One')
    await sync.tick(NOW + 30_000)
    expect(news()).toEqual([['a', 'ses_1', 'opencode']])
  })
})
