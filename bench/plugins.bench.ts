/*
 * Measures what plugins cost in two ways: the round trip of a call from a panel to its server, and
 * the longest pauses in this process while a server prints without end. The first needs a whole
 * application, started on a temporary profile with a small echoing plugin. The second runs
 * `PluginServer` directly, once for each kind of flood.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { TestApplication } from '../e2e/application'
import { PluginServer } from '../src/main/plugins/server/plugin-server'
import { DEFAULT_SETTINGS } from '../src/shared/records/settings'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'
import { startAside } from './start-aside'

/**
 * Exists only in the panel's frame, where the function given to `frame.evaluate` runs. Here it is
 * declared for the type checker alone.
 */
declare const orvane: { call(method: string, params: unknown): Promise<unknown> }

const CALLS = 300
const RUNS = 5
const RUN_MS = 1000

/** What a server may print without an end. */
const FLOODS = {
  'short lines': `'{\\n'.repeat(50_000)`,
  'long answers to nobody': `'{"id":-1,"result":"' + 'x'.repeat(1_000_000) + '"}\\n'`,
  'one line': `'x'.repeat(100_000)`,
}

/** What plugins cost everybody else. */
export default async function plugins(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  try {
    const rows = [await callFromPanel()]
    await startAside()
    // One after another, because each flood overwrites the same `server.cjs` in the shared folder.
    for (const [what, text] of Object.entries(FLOODS)) rows.push(await flood(folder, what, text))
    return rows
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** From the panel's page in its frame to its server and back, with a whole application around them. */
async function callFromPanel(): Promise<Measurement> {
  const userData = mkdtempSync(join(tmpdir(), 'bench-'))
  const dir = join(userData, 'plugin')
  mkdirSync(dir)
  const answer = `const { id, params } = JSON.parse(line); console.log(JSON.stringify({ id, result: params }))`
  const files = {
    'orvane-plugin.json':
      '{ "id": "bench", "name": "Bench", "version": "1", "server": "a.cjs", "panel": { "entry": "a.html" } }',
    'a.cjs': `require('readline').createInterface(process.stdin).on('line', line => { ${answer} })`,
    'a.html': '<h1>Bench</h1>',
  }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(dir, name), text)
  const record = { id: 'bench', source: { kind: 'folder', path: dir }, dir, enabled: true, installedAt: 1 }
  const settings = { ...DEFAULT_SETTINGS, defaultShell: '/bin/bash', hasCompletedOnboarding: true }
  const stored = { settings, plugins: { enabled: true, list: [record] } }
  // Written before the application starts, so that it finds the plugin already installed and
  // enabled.
  writeFileSync(join(userData, 'config.json'), JSON.stringify(stored))

  const app = await TestApplication.start({ userData, env: { HOME: userData } })
  try {
    const page = await app.page()
    await page.locator('[aria-label="Open Bench"]').click()
    const frame = await page.waitForFrame(frame => frame.url().includes('.orvane-plugin.internal'))
    await frame.waitForSelector('h1')
    // Each call waits for the one before, so a time holds a single round trip and no queueing. The
    // count is passed in because the frame can't see this module's constants.
    const times = await frame.evaluate(async count => {
      const times: number[] = []
      for (let call = 0; call < count; call++) {
        const begin = performance.now()
        await orvane.call('echo', call)
        times.push(performance.now() - begin)
      }
      return times
    }, CALLS)
    return { name: "a panel's call to its server and back", value: median(times), unit: 'ms', atMost: 5 }
  } finally {
    await app.dispose()
  }
}

/** Somebody waits for an answer meanwhile, so that every line has to be looked at. */
async function flood(folder: string, what: string, text: string): Promise<Measurement> {
  const entry = join(folder, 'server.cjs')
  // `text` is an expression that the child evaluates itself, so the script stays short. `print` is
  // its own callback: the next write begins once the last is through, which goes on forever
  // without piling up output in the child's memory.
  writeFileSync(entry, `const text = ${text}; const print = () => process.stdout.write(text, print); print()`)
  const server = new PluginServer(entry, folder, process.env, () => {})
  server.start()
  try {
    // The `catch` is attached at once, so that a rejection during the runs isn't reported as
    // unhandled.
    const never = server.call('x', null, 60_000).catch(() => {})
    // Pauses are measured only after the log has its first entry, which leaves the start of the
    // child out of them.
    while (server.log.length === 0) await wait(10)
    const pauses: number[] = []
    for (let run = 0; run < RUNS; run++) pauses.push(await longestPause(() => wait(RUN_MS)))
    await server.stop(true)
    await never
    return { name: `a plugin floods, ${what}: longest pause`, value: median(pauses), unit: 'ms', atMost: 20 }
  } finally {
    await server.stop(true)
  }
}
