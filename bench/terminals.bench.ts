/*
 * Runs the terminal manager and its mirror in this process and measures memory, processor time,
 * snapshots, throughput and echoes. The page is played by callbacks: terminalData keeps the latest
 * text, wakes whoever waits for an echo and reports the batch as taken a little later. Each
 * measurement gets its own setup from start and closes it at the end, so that its sessions don't
 * run on into the next. Memory and processor time are read for the whole process, so the
 * measurements have to run one after another.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { openStore } from '../src/main/records/store'
import { LoopManager } from '../src/main/schedule/loop-manager'
import { TerminalMirror } from '../src/main/terminal/mirror/terminal-mirror'
import { TerminalManager } from '../src/main/terminal/terminal-manager'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { type Measurement, median } from './measurement'

const IDLE_SESSIONS = 50
const IDLE_SECONDS = 10
const FLOOD_SECONDS = 10
const KEYS = 100
const SNAPSHOTS = 20
/** A page is done with a batch after about this time. */
const PAGE_MS = 5

/** What terminals cost the main process, without a page that draws them. */
export default async function terminals(): Promise<Measurement[]> {
  const { log } = console
  console.log = () => {}
  try {
    return [
      ...(await idleSessions()),
      ...(await fullHistory()),
      ...(await flood('flood')),
      ...(await flood('flood of a loop', hearLoop)),
    ]
  } finally {
    console.log = log
  }
}

async function idleSessions(): Promise<Measurement[]> {
  // Read before anything is set up, so the manager and the mirror count as well. The memory is
  // this process's own; the shells are other processes.
  const before = process.memoryUsage().rss
  const { host, open, close } = start()
  try {
    await Promise.all(Array.from({ length: IDLE_SESSIONS }, (_, index) => open(`idle ${index}`)))
    await wait(2000)
    const cpu = process.cpuUsage()
    await wait(IDLE_SECONDS * 1000)
    // Microseconds of processor time since the first reading. Divided by 1e4 and by the ten
    // seconds, they are per cent of one core: 200,000 make 2, the limit.
    const { user, system } = process.cpuUsage(cpu)
    // Missing shells would make both results look better than they are.
    if (host.getTerminalCount() !== IDLE_SESSIONS) throw new Error('Some shells did not start')
    return [
      {
        name: `${IDLE_SESSIONS} idle sessions: memory`,
        value: megabytes(process.memoryUsage().rss - before),
        unit: 'MB',
        atMost: 150,
      },
      {
        name: `${IDLE_SESSIONS} idle sessions: processor`,
        value: (user + system) / 1e4 / IDLE_SECONDS,
        unit: '%',
        atMost: 2,
      },
    ]
  } finally {
    close()
  }
}

async function fullHistory(): Promise<Measurement[]> {
  const { mirror, open, type, close } = start()
  try {
    await open('full')
    const line = '\\033[3%dm%d \\033[0mthe quick brown fox jumps over the lazy dog and on it goes\\n'
    type('full', `for i in $(seq 1 3000); do printf "${line}" $((i % 8)) $i; done; echo filled\r`)
    while (!mirror.screen('full').includes('filled')) await wait(10)
    const times: number[] = []
    for (let run = 0; run < SNAPSHOTS; run++) {
      const begin = performance.now()
      await mirror.snapshot('full', { forDisk: true })
      times.push(performance.now() - begin)
    }
    return [{ name: 'snapshot of a full history', value: median(times), unit: 'ms', atMost: 50 }]
  } finally {
    close()
  }
}

async function flood(
  what: string,
  prepare: (host: TerminalManager) => void = () => {},
): Promise<Measurement[]> {
  const { host, open, type, echoTime, close, lastText } = start()
  prepare(host)
  let printed = 0
  const { onOutput } = host
  // Wrapped after prepare has run, so a handler set there is kept. Without the call to the former
  // one, it would no longer hear of any output.
  host.onOutput = (id, data) => {
    printed += data.length
    onOutput(id, data)
  }
  try {
    await open('typing')
    await open('flood')
    const idle = await echoTime('typing')
    type('flood', 'yes\r')
    await wait(1000)
    const before = process.memoryUsage().rss
    const begin = performance.now()
    const printedBefore = printed
    const echoes: number[] = []
    // One value is the median of 100 keys with a pause of 5 ms after each, which takes at least
    // half a second, so the last one can end after the ten seconds.
    while (performance.now() - begin < FLOOD_SECONDS * 1000) echoes.push(await echoTime('typing'))
    const growth = process.memoryUsage().rss - before
    // Divides by the time that really passed. Characters over a thousand, per millisecond, are
    // megabytes per second: 1,000,000 in 1000 ms make 1.
    const speed = (printed - printedBefore) / 1e3 / (performance.now() - begin)

    const interrupted = performance.now()
    type('flood', '\x03')
    while (!lastText('flood').includes('^C')) await wait(1)
    return [
      { name: `${what}: memory growth`, value: megabytes(growth), unit: 'MB', atMost: 50 },
      { name: `${what}: throughput`, value: speed, unit: 'MB/s' },
      { name: `${what}: echo of a key elsewhere before it`, value: idle, unit: 'ms', atMost: 20 },
      { name: `${what}: echo of a key elsewhere`, value: median(echoes), unit: 'ms', atMost: 50 },
      {
        name: `${what}: until Ctrl+C shows`,
        value: performance.now() - interrupted,
        unit: 'ms',
        atMost: 300,
      },
    ]
  } finally {
    close()
  }
}

/** The terminal "flood" is a loop's, and each of its lines is tested for the end of a round. */
function hearLoop(terminals: TerminalManager): void {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  // The store in this folder is still in use after this function returns, so the folder goes only
  // with the process.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  const store = openStore(join(folder, 'config.json'), folder)
  // The flood prints lines that hold only a y, and none of them matches this pattern.
  const loopDetection = {
    countMode: 'settle' as const,
    debounceMs: 0,
    customPattern: '(Round|Turn) \\d+ (done|over)$',
  }
  const never = { status: 'ready', statusSince: 0, startedAt: 0, loopCount: 0, lastLoopAt: null } as const
  const session = { id: 'loop', loopProjectId: 'project', terminalId: 'flood', recentLoops: [], ...never }
  store.set('settings', { ...DEFAULT_SETTINGS, loopDetection })
  store.set('loopSessions', [{ cliToolName: 'claude', ...session }])
  const notHere = () => {
    throw new Error('No loop is restarted here')
  }
  new LoopManager({
    store,
    terminals,
    rewriteCommand: notHere,
    conversationFolder: notHere,
    shellFolder: notHere,
    freeShell: notHere,
    inTypingLane: notHere,
    push: () => {},
  })
}

function start() {
  const lastTexts = new Map<string, string>()
  let onData: (id: string) => void = () => {}
  const host = new TerminalManager({
    terminalData(id, texts, taken) {
      lastTexts.set(id, texts.join(''))
      onData(id)
      // The manager hears that a batch is done only after 5 ms, so its handling of a busy page is
      // part of what is measured.
      setTimeout(taken, PAGE_MS)
    },
    terminalClear() {},
  })
  const mirror = new TerminalMirror(host)
  // The mirror is built on the manager and then serves it as its history, so the two can only be
  // joined once both exist.
  host.setHistoryProvider({
    prepare: async () => {},
    snapshot: id => mirror.snapshot(id),
    clear: id => mirror.clear(id),
  })

  const type = (id: string, text: string) => host.writeInput(id, text)
  const next = (id: string) =>
    new Promise<void>(resolve => {
      // There is one listener at a time, and a new call replaces the last. Output of other
      // terminals is passed over, so a flood doesn't count as an echo.
      onData = from => {
        if (from === id) resolve()
      }
    })
  return {
    host,
    mirror,
    type,
    async open(id: string) {
      const { attachToken } = await host.attachView(id, tmpdir(), 120, 40, '/bin/sh')
      host.releaseHold(id, attachToken)
      while (mirror.screen(id).length === 0) await wait(10)
    },
    /** The median time from a key to the output that answers it. */
    async echoTime(id: string) {
      const times: number[] = []
      for (let key = 0; key < KEYS; key++) {
        const begin = performance.now()
        // The listener is set before the key is sent, so that an early answer is not missed.
        const echo = next(id)
        // Even keys type an x and odd ones delete it, so the line stays at most one character long
        // and, after 100 keys, is empty for the next command.
        type(id, key % 2 === 0 ? 'x' : '\x7f')
        await echo
        times.push(performance.now() - begin)
        await wait(5)
      }
      return median(times)
    },
    lastText: (id: string) => lastTexts.get(id) ?? '',
    close() {
      host.killAll()
      mirror.disposeAll()
    },
  }
}

const megabytes = (bytes: number) => bytes / 1024 / 1024
