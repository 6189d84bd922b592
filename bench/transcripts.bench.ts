/*
 * Times how long conversations written to a temporary folder take to read, and turns the timings
 * into rows, most of them with a limit. For each agent one sample is read afresh several times,
 * read again while pauses are watched, then polled unchanged and after growing. The order matters:
 * the polls go on with the reader of the last pause run, which has read the sample already. The
 * search for background tasks is measured last, on a sample of its own.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { BackgroundTaskReader } from '../src/main/transcript/background-tasks'
import { TranscriptReader } from '../src/main/transcript/transcript-reader'
import { longestPause } from './longest-pause'
import { type Measurement, median } from './measurement'
import { SAMPLE_AGENTS, type SampleAgent, writeSample } from './sample-conversations'

const BYTES = 16 * 1024 * 1024
const RUNS = 7
const POLLS = 200

/** How fast a long conversation is read, and how long everything else has to wait for it. */
export default async function transcripts(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  try {
    const rows: Measurement[] = []
    for (const agent of SAMPLE_AGENTS) rows.push(...(await measure(agent, folder)))
    return [...rows, await measureTasks(folder)]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

async function measure(agent: SampleAgent, folder: string): Promise<Measurement[]> {
  const { id, bytes, grow } = writeSample(agent, folder, BYTES)
  const newReader = () =>
    new TranscriptReader({ data: name => (name === 'opencode' ? join(folder, 'opencode.db') : folder) })

  // Each run builds its own reader, so nothing one instance holds can shorten the next run.
  const first = times(RUNS, () => newReader().read('s', agent, id))
  const pauses: number[] = []
  let reader = newReader()
  for (let run = 0; run < RUNS; run++) {
    reader = newReader()
    pauses.push(
      await longestPause(async () => {
        await reader.prepare('s', agent, id)
        reader.read('s', agent, id)
      }),
    )
  }
  // A sample that yields no turns would give fast but meaningless numbers, so the run stops here
  // instead.
  if (!reader.read('s', agent, id)?.turns.length) throw new Error(`The sample of ${agent} can't be read.`)

  // A second after its last change a store is known to be quiet.
  await wait(1000)
  const idle = times(POLLS, () => reader.read('s', agent, id))
  // The sample grows outside the timed part, once before each single read.
  const grown = Array.from({ length: RUNS }, () => {
    grow()
    return times(1, () => reader.read('s', agent, id))[0]!
  })
  // Bytes / 1e3 / milliseconds is MB/s: 16,777,216 bytes in 100 ms come to about 168. The fastest
  // run counts there, the median elsewhere.
  return [
    {
      name: `${agent}: first read of 16 MiB`,
      value: bytes / 1e3 / Math.min(...first),
      unit: 'MB/s',
      atLeast: 100,
    },
    { name: `${agent}: longest pause meanwhile`, value: median(pauses), unit: 'ms', atMost: 50 },
    { name: `${agent}: poll, nothing new`, value: median(idle), unit: 'ms', atMost: 0.1 },
    { name: `${agent}: poll, one new line`, value: median(grown), unit: 'ms' },
  ]
}

/** The search for background tasks reads the whole transcript, too. */
async function measureTasks(folder: string): Promise<Measurement> {
  const { id } = writeSample('claude', folder, BYTES)
  const [path] = new TranscriptReader({ data: () => folder }).locate('claude', id)
  const pauses: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const reader = new BackgroundTaskReader()
    const read = async () => {
      await reader.prepare(path!)
      reader.read(path!)
    }
    pauses.push(await longestPause(read))
  }
  return { name: 'background tasks: longest pause', value: median(pauses), unit: 'ms', atMost: 50 }
}

/**
 * Work has to be synchronous: a promise it returns is not awaited.
 */
function times(count: number, work: () => unknown): number[] {
  return Array.from({ length: count }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
}
