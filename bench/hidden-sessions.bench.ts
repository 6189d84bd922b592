/*
 * Measures what sessions cost that are open but not shown: how long 300 of them take to reach
 * their prompts, how long the application stalls meanwhile, and how much memory 100 of them need
 * for long output. For each part, openWith prepares a home folder, starts an application on it and
 * waits for the prompt of the one session on screen. Both parts then run waitForPrompts inside the
 * page, where only the page's globals and the argument are within reach.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { TestApplication } from '../e2e/application'
import type { Measurement } from './measurement'

/** What a page offers with ORVANE_TERM_DEBUG set. */
declare const __termDebug: { ids(): string[]; text(id: string, maxLines: number): string | null }

const STARTED = 300
const FILLED = 100
const LINES = 11_000
/** What was printed rests as text soon after, and the browser gives back what it no longer needs a little later. */
const SETTLE_MS = 10_000
const COLLECTS_GARBAGE = new URL('collects-garbage.mjs', import.meta.url).href
const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`

/** What the sessions cost that nobody looks at. */
export default async function hiddenSessions(): Promise<Measurement[]> {
  // The second application starts only after the first has been disposed of, so the two never
  // compete for the machine.
  return [...(await start()), await fullHistories()]
}

/** From the first prompt on screen until every hidden session has its own, while the person may be typing. */
async function start(): Promise<Measurement[]> {
  const { app, page } = await openWith(STARTED)
  try {
    const { seconds, longest } = await page.evaluate(waitForPrompts, STARTED)
    return [
      {
        name: `${STARTED} sessions: from the first prompt to the last`,
        value: seconds,
        unit: 's',
        atMost: 5,
      },
      { name: `${STARTED} sessions: longest pause meanwhile`, value: longest, unit: 'ms', atMost: 50 },
    ]
  } finally {
    await app.dispose()
  }
}

/** Asks the main process something again and again, as keys do, which both can hold up. Runs in the page. */
async function waitForPrompts(count: number): Promise<{ seconds: number; longest: number }> {
  const begin = performance.now()
  const waiting = new Set(Array.from({ length: count }, (_, index) => index))
  let longest = 0
  while (waiting.size > 0) {
    const asked = performance.now()
    await api.getTerminalPreview('', 1)
    longest = Math.max(longest, performance.now() - asked)
    await new Promise(resolve => setTimeout(resolve, 5))
    for (const next of waiting) {
      // The same form as idOf gives, which can't be called here: evaluate sends only the source of
      // this function to the page.
      const id = `00000000-0000-4000-8000-${String(next).padStart(12, '0')}`
      // Sessions are looked at in order, and a pass ends at the first one without a prompt. So a
      // round that waits reads few screens, and the remaining sessions get their turn after the
      // next request.
      if (!__termDebug.text(id, 100)?.includes('ready>')) break
      waiting.delete(next)
    }
  }
  return { seconds: (performance.now() - begin) / 1000, longest }
}

async function fullHistories(): Promise<Measurement> {
  const { app, page, folder } = await openWith(FILLED)
  try {
    // A shell must be at its prompt before it is typed to, and the memory for starting up belongs
    // in the figure taken before.
    await page.evaluate(waitForPrompts, FILLED)
    const before = await heldMemory(app, page)
    const output = join(folder, 'output')
    writeFileSync(output, logLines(LINES))
    for (let index = 0; index < FILLED; index++) {
      await page.evaluate(
        (id, output) => api.writeTerminal(id, `cat ${output}; echo filled\n`),
        idOf(index),
        output,
      )
      // The typed command shows "filled" after a space, so only the line that echo prints can
      // match. That line starts afresh because logLines ends with a newline.
      await page.waitForFunction(
        id => __termDebug.text(id, 3)?.includes('\nfilled'),
        { polling: 20 },
        idOf(index),
      )
    }
    const megabytes = ((await heldMemory(app, page)) - before) / 1024
    return {
      name: `${FILLED} hidden sessions: memory of full histories`,
      value: megabytes,
      unit: 'MB',
      atMost: 300,
    }
  } finally {
    await app.dispose()
  }
}

function logLines(count: number): string {
  // Colours and numbers vary from line to line. Index 125 gives second 125 % 60 = 05, colour code
  // 3 followed by 125 % 8 = 5, and 125 % 97 = 28 ms.
  const line = (index: number) =>
    `\x1b[2m12:00:${String(index % 60).padStart(2, '0')}\x1b[0m \x1b[3${index % 8}mserver\x1b[0m GET /api/items/${index} 200 in ${index % 97} ms`
  return `${Array.from({ length: count }, (_, index) => line(index)).join('\n')}\n`
}

/** Without what is only left to be cleaned up: when that happens by itself makes a difference of a hundred megabytes. */
async function heldMemory(app: TestApplication, page: Page): Promise<number> {
  await wait(SETTLE_MS)
  // SIGUSR2 ends a process that doesn't handle it, so the application must have a handler in place
  // by now.
  process.kill(app.pid, 'SIGUSR2')
  const session = await page.createCDPSession()
  await session.send('HeapProfiler.collectGarbage')
  await session.detach()
  // With both waits a call takes over 20 seconds. Both figures that fullHistories subtracts are
  // taken this way, so they compare like with like.
  await wait(SETTLE_MS)
  return memoryOf(app)
}

/** What the application and its browser take, in kilobytes. */
function memoryOf(app: TestApplication): number {
  const rows = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,rss=,comm=']).toString().trim().split('\n')
  const processes = rows.map(row => {
    const [pid, parent, memory, name] = row.trim().split(/\s+/)
    return { pid: Number(pid), parent: Number(parent), memory: Number(memory), name: name! }
  })
  // Adds a process's own memory to that of its descendants. A bash child is left out with
  // everything below it: 200,000 for the application, 100,000 for a helper and 4,000 for a shell
  // make 300,000.
  const sum = (pid: number): number =>
    processes
      .filter(({ parent, name }) => parent === pid && !/^-?bash$/.test(name))
      .reduce((total, child) => total + sum(child.pid), processes.find(own => own.pid === pid)!.memory)
  return sum(app.pid)
}

async function openWith(count: number): Promise<{ app: TestApplication; page: Page; folder: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const sessions = Array.from({ length: count }, (_, index) => ({
    id: idOf(index),
    name: `Shell ${index + 1}`,
    cwd: tmpdir(),
    type: 'regular',
  }))
  // Only this session has a tab, which leaves the others hidden; of 300 it is the one at index
  // 150.
  const shown = idOf(count >> 1)
  const document = {
    workspaces: [{ id: 'workspace', name: 'One', path: tmpdir(), createdAt: 1, sessions }],
    settings: { showHomeWorkspace: false, defaultShell: 'bash', hasCompletedOnboarding: true },
    sessionTabs: { ids: [shown], activeId: shown, previewIds: [] },
  }
  writeFileSync(join(folder, 'config.json'), JSON.stringify(document))
  // HOME is this folder, so login shells read this file and show the very text that the waits look
  // for.
  writeFileSync(join(folder, '.bash_profile'), 'PS1="ready> "\n')
  const env = { HOME: folder, ORVANE_TERM_DEBUG: '1', NODE_OPTIONS: `--import ${COLLECTS_GARBAGE}` }
  const app = await TestApplication.start({ userData: folder, env })
  const page = await app.page()
  await page.waitForFunction(id => __termDebug.text(id, 100)?.includes('ready>'), {}, shown)
  return { app, page, folder }
}
