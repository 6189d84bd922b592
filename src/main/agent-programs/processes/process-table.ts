import { isRunning } from '../../../platform/is-running'
import { runProgram } from '../../login-shell/run-command'
import { isLinuxZombie, readLinuxProcesses } from './linux-processes'

const INSPECTION_TIMEOUT_MS = 2000
/** A machine with many processes, each with long arguments, prints this much. */
const INSPECTION_OUTPUT_BYTES = 16 * 1024 * 1024

/** One line of the process table. */
export interface AgentProcessRow {
  pid: number
  ppid: number
  pgid: number
  /** The process group in front in this process's terminal; 0 or less without one. */
  tpgid: number
  /** Milliseconds since the epoch, in whole seconds. */
  startedAt: number
  /** The first word of `argv`. */
  command: string
  /** The whole argument text. */
  argv: string
}

/** Who started a program, when, and with what. */
export type ProcessRow = Pick<AgentProcessRow, 'pid' | 'ppid' | 'startedAt' | 'argv'>

/** The whole process table, or null when it cannot be read. */
export async function readAgentProcesses(): Promise<AgentProcessRow[] | null> {
  try {
    if (process.platform === 'linux') return await readLinuxProcesses()
    // "ww": an inherited COLUMNS would otherwise cut the arguments short.
    const { stdout } = await runProgram('/bin/ps', ['-axwwo', 'pid=,ppid=,pgid=,tpgid=,lstart=,args='], {
      env: psEnvironment(process.env),
      timeoutMs: INSPECTION_TIMEOUT_MS,
      maxOutputBytes: INSPECTION_OUTPUT_BYTES,
    })
    return parseAgentProcesses(stdout)
  } catch {
    return null
  }
}

/** Those shells and what is in front of them, or null when that cannot be read. */
export async function readProcessesInFront(shells: Iterable<number>): Promise<AgentProcessRow[] | null> {
  // `ps` would have to run twice: who is in front shows only in the first table.
  if (process.platform !== 'linux') return readSharedTable()
  try {
    return await readLinuxProcesses(new Set(shells))
  } catch {
    return null
  }
}

let lastReading: Promise<unknown> = Promise.resolve()
let nextReading: Promise<AgentProcessRow[] | null> | undefined

/**
 * Whoever asks while the table is read gets what the next reading finds, which tells what is there now. A reading for each of
 * them would be too slow for all where many agents are written to, or started, at once.
 */
export function readSharedTable(): Promise<AgentProcessRow[] | null> {
  nextReading ??= lastReading.then(() => {
    nextReading = undefined
    const reading = readAgentProcesses()
    lastReading = reading
    return reading
  })
  return nextReading
}

/** Dates as they are parsed below, and letters as they are: in the C locale, "é" may come as "M-CM-)". */
function psEnvironment({ LC_ALL: _, ...env }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return { ...env, LC_TIME: 'C', LC_CTYPE: 'en_US.UTF-8' }
}

const PROCESS_LINE = /^\s*(\d+)\s+(\d+)\s+(-?\d+)\s+(-?\d+)\s+(.{24})\s+(.*)$/

export function parseAgentProcesses(text: string): AgentProcessRow[] | null {
  const rows: AgentProcessRow[] = []
  for (const line of text.split('\n')) {
    const match = PROCESS_LINE.exec(line)
    if (!match) continue
    const startedAt = Date.parse(match[5]!)
    if (Number.isNaN(startedAt)) continue
    const argv = match[6]!.trim()
    // It has ended, and its parent has yet to take note.
    if (argv === '<defunct>') continue
    rows.push({
      pid: Number(match[1]),
      ppid: Number(match[2]),
      pgid: Number(match[3]),
      tpgid: Number(match[4]),
      startedAt,
      command: splitWords(argv)[0] ?? '',
      argv,
    })
  }
  return rows.length > 0 ? rows : null
}

export function isAlive(pid: number): boolean {
  return isRunning(pid) && (process.platform !== 'linux' || !isLinuxZombie(pid))
}

export function splitWords(text: string): string[] {
  return text.split(/\s+/).filter(word => word !== '')
}
