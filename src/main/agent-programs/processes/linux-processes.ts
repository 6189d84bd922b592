import { closeSync, existsSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import type { AgentProcessRow } from './process-table'

/** What Linux counts times in for programs, on every machine: hundredths of a second. */
const TICKS_PER_SECOND = 100
/** Terminals are served in between. */
const LONGEST_STEP_MS = 3

/** In what Linux says of a process, its state behind its name. */
const ZOMBIE = /\) Z [^)]*$/

/** More of a command line than anybody looks at. */
const buffer = Buffer.allocUnsafe(64 * 1024)

type Facts = Omit<AgentProcessRow, 'startedAt' | 'command' | 'argv'> & { name: string; startTicks: number }

/** The process table as `ps` would show it, which small systems lack; with `shells`, only those and what is in front of them. */
export async function readLinuxProcesses(shells?: ReadonlySet<number>): Promise<AgentProcessRow[]> {
  const bootedAt = Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'utf8'))![1])
  const wanted = shells ? await inFrontOf(shells) : await inSteps(processIds(), factsOf)
  return inSteps(wanted, ({ name, startTicks, ...row }) => {
    const words = readIfThere(`${row.pid}/cmdline`).replaceAll('\0', ' ')
    // It is ending. Others without a word are the system's own, which no shell starts.
    if (shells && words === '') return null
    const argv = words.replace(/\p{Cc}/gu, '?').trim() || `[${name}]`
    const startedAt = (bootedAt + Math.floor(startTicks / TICKS_PER_SECOND)) * 1000
    return { ...row, startedAt, command: argv.split(' ', 1)[0]!, argv }
  })
}

/** Goes down from the shells, as far as their terminals reach: others have hundreds of processes. */
function inFrontOf(shells: ReadonlySet<number>): Promise<Facts[]> {
  // Few systems don't tell the children of a process.
  const others = existsSync('/proc/thread-self/children') ? [] : processIds()
  const waiting = [...new Set([...shells, ...others])]
  const fronts = new Set<number>()
  return inSteps(waiting, pid => {
    const facts = factsOf(pid)
    if (!facts) return null
    if (shells.has(pid)) fronts.add(facts.tpgid)
    if (fronts.has(facts.tpgid)) waiting.push(...childrenOf(pid))
    return shells.has(pid) || fronts.has(facts.pgid) ? facts : null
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
  return ZOMBIE.test(readIfThere(`${pid}/stat`))
}

function processIds(): number[] {
  return readdirSync('/proc').map(Number).filter(Number.isInteger)
}

/** Each thread has its own. */
function childrenOf(pid: number): number[] {
  try {
    const threads = readdirSync(`/proc/${pid}/task`)
    const lists = threads.map(id => readIfThere(`${pid}/task/${id}/children`))
    return lists.join('').split(' ').slice(0, -1).map(Number)
  } catch {
    return []
  }
}

/** Null when the process has ended: whoever takes it for a running one types for a program that reads nothing more. */
function factsOf(pid: number): Facts | null {
  const stat = readIfThere(`${pid}/stat`)
  if (ZOMBIE.test(stat)) return null
  // The name stands in brackets and may hold some itself.
  const end = stat.lastIndexOf(')')
  if (end < 0) return null
  const fields = stat
    .slice(end + 2)
    .split(' ')
    .map(Number)
  return {
    pid,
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
