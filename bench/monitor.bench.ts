/*
 * Measures how long reading usage from many conversation files and listing open ports block the
 * event loop. Both jobs are run once beforehand to prove that they find something: the usage in
 * the written sample, and the server that this process opens itself. Only then does pause repeat
 * each of them seven times under longestPause, one job after the other.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PortManager } from '../src/main/monitor/port-manager'
import { readCodexUsage } from '../src/main/usage/codex-usage'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'

const RUNS = 7
const DAYS = 300
const CONVERSATIONS_A_DAY = 20

/** How long the terminals wait for what is read in the background. */
export default async function monitor(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const server = createServer().listen(0, '127.0.0.1')
  try {
    writeConversations(folder)
    const readUsage = () => readCodexUsage(folder, Date.now(), AbortSignal.timeout(60_000))
    if (!(await readUsage())) throw new Error("The sample of Codex can't be read.")
    // The first listing looks through all processes.
    const listFirst = () => new PortManager({ isEnabled: () => true, publish() {} }).checkPorts()
    // This process holds the listening server, so its own pid has to turn up; otherwise the
    // figures would describe a listing that misses ports.
    if (!(await listFirst()).some(({ pid }) => pid === process.pid))
      throw new Error('The server is not listed.')
    return [
      await pause(`usage among ${DAYS * CONVERSATIONS_A_DAY} conversations: longest pause`, readUsage),
      await pause('ports: longest pause', listFirst),
    ]
  } finally {
    server.close()
    rmSync(folder, { recursive: true })
  }
}

async function pause(name: string, work: () => Promise<unknown>): Promise<Measurement> {
  const pauses: number[] = []
  // The runs follow each other without overlap, and the fourth longest of the seven pauses is what
  // counts.
  for (let run = 0; run < RUNS; run++) pauses.push(await longestPause(work))
  return { name, value: median(pauses), unit: 'ms', atMost: 20 }
}

function writeConversations(folder: string): void {
  const payload = { rate_limits: { primary: { used_percent: 1 } } }
  const line = `${JSON.stringify({ text: 'x'.repeat(1000), payload })}\n`
  for (let day = 0; day < DAYS; day++) {
    // Each day gets a folder of its own three levels down, day 125 for example 5/5/125, which
    // makes 300 folders with 20 files each.
    const place = join(folder, String(day % 10), String(day % 12), String(day))
    mkdirSync(place, { recursive: true })
    for (let index = 0; index < CONVERSATIONS_A_DAY; index++) {
      writeFileSync(join(place, `rollout-${index}.jsonl`), line)
    }
  }
}
