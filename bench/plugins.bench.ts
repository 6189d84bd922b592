import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PluginServer } from '../src/main/plugins/server/plugin-server'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'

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
    const rows: Measurement[] = []
    for (const [what, text] of Object.entries(FLOODS)) rows.push(await flood(folder, what, text))
    return rows
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Somebody waits for an answer meanwhile, so that every line has to be looked at. */
async function flood(folder: string, what: string, text: string): Promise<Measurement> {
  const entry = join(folder, 'server.cjs')
  writeFileSync(entry, `const text = ${text}; const print = () => process.stdout.write(text, print); print()`)
  const server = new PluginServer(entry, folder, process.env, () => {})
  server.start()
  try {
    const never = server.call('x', null, 60_000).catch(() => {})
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
