import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import type { AgentProcessRow } from './process-table'

/** What Linux counts times in for programs, on every machine: hundredths of a second. */
const TICKS_PER_SECOND = 100
/** Terminals are served in between. */
const LONGEST_STEP_MS = 3

/** More of a command line than anybody looks at. */
const buffer = Buffer.allocUnsafe(64 * 1024)

type Facts = Omit<AgentProcessRow, 'startedAt' | 'command' | 'argv'> & { name: string; startTicks: number }

/**
 * The process table as `ps` would show it, which small systems lack. With `shells` only those and what is in front of
 * them: to read the arguments is half the work.
 */
export async function readLinuxProcesses(shells?: ReadonlySet<number>): Promise<AgentProcessRow[]> {
  const bootedAt = Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'utf8'))![1])
  const all = await inSteps(processIds(), factsOf)
  const groups = new Set(all.filter(({ pid }) => shells?.has(pid)).map(({ tpgid }) => tpgid))
  const wanted = shells ? all.filter(({ pid, pgid }) => shells.has(pid) || groups.has(pgid)) : all
  return inSteps(wanted, ({ name, startTicks, ...row }) => {
    const words = readIfThere(`${row.pid}/cmdline`).replaceAll('\0', ' ')
    const argv = words.replace(/\p{Cc}/gu, '?').trim() || `[${name}]`
    const startedAt = (bootedAt + Math.floor(startTicks / TICKS_PER_SECOND)) * 1000
    return { ...row, startedAt, command: argv.split(' ', 1)[0]!, argv }
  })
}

/** What there is to read of each, with pauses for the terminals. */
async function inSteps<Item, Read>(
  items: readonly Item[],
  read: (item: Item) => Read | null,
): Promise<Read[]> {
  const results: Read[] = []
  let stepEnd = performance.now() + LONGEST_STEP_MS
  for (const item of items) {
    if (performance.now() > stepEnd) {
      await new Promise(setImmediate)
      stepEnd = performance.now() + LONGEST_STEP_MS
    }
    const result = read(item)
    if (result) results.push(result)
  }
  return results
}

/** Whether a process has ended and merely waits for its parent to take note, which may never happen. */
export function isLinuxZombie(pid: number): boolean {
  return /\) Z [^)]*$/.test(readIfThere(`${pid}/stat`))
}

function processIds(): string[] {
  return readdirSync('/proc').filter(name => /^\d+$/.test(name))
}

/** Null when the process has ended since it was listed. */
function factsOf(pid: string): Facts | null {
  const stat = readIfThere(`${pid}/stat`)
  // The name stands in brackets and may hold some itself.
  const end = stat.lastIndexOf(')')
  if (end < 0) return null
  const fields = stat
    .slice(end + 2)
    .split(' ')
    .map(Number)
  return {
    pid: Number(pid),
    ppid: fields[1]!,
    pgid: fields[2]!,
    tpgid: fields[5]!,
    startTicks: fields[19]!,
    name: stat.slice(stat.indexOf('(') + 1, end),
  }
}

/** Empty when the process has ended. */
function readIfThere(path: string): string {
  try {
    const file = openSync(`/proc/${path}`, 'r')
    try {
      return buffer.toString('utf8', 0, readSync(file, buffer))
    } finally {
      closeSync(file)
    }
  } catch {
    return ''
  }
}
