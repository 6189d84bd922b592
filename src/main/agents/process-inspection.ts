import { execFile } from 'node:child_process'
import { readdir, readlink } from 'node:fs/promises'
import { promisify } from 'node:util'
import { nameOf } from '../../shared/commands/agent-command'
import type { CommandAgent } from '../../shared/commands/agent-flags'
import { isLinuxZombie, readLinuxProcesses } from './linux-processes'

const run = promisify(execFile)

const INSPECTION_TIMEOUT_MS = 2000
const INSPECTION_OUTPUT_BYTES = 2 * 1024 * 1024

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

/** The whole process table, or null when it cannot be read. */
export async function readAgentProcesses(
  outputBytes = INSPECTION_OUTPUT_BYTES,
): Promise<AgentProcessRow[] | null> {
  try {
    if (process.platform === 'linux') return await readLinuxProcesses()
    // "ww": an inherited COLUMNS would otherwise cut the arguments short.
    const { stdout } = await run('/bin/ps', ['-axwwo', 'pid=,ppid=,pgid=,tpgid=,lstart=,args='], {
      env: { ...process.env, LC_ALL: 'C' },
      timeout: INSPECTION_TIMEOUT_MS,
      maxBuffer: outputBytes,
    })
    return parseAgentProcesses(stdout)
  } catch {
    return null
  }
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
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return false
  }
  return process.platform !== 'linux' || !isLinuxZombie(pid)
}

export function splitWords(text: string): string[] {
  return text.split(/\s+/).filter(word => word !== '')
}

const NATIVE_CODEX = /^codex(?:-(?:aarch64|x86_64|arm64)[A-Za-z0-9_-]*)?$/
const INTERPRETER = /^(?:node|nodejs)$/
/** With these the interpreter runs something other than a script file. */
const INTERPRETER_RUNS_NO_SCRIPT = /^(?:-[epcr]|--(?:eval|print|check|require|import)(?:=|$))/

/** Which of the words starts an agent: its own program, or its script after the interpreter. */
export function agentExecutable(
  words: readonly string[],
  command = words[0] ?? '',
): { kind: CommandAgent; index: number } | null {
  const name = nameOf(command).replace(/^-/, '')
  if (NATIVE_CODEX.test(name)) return { kind: 'codex', index: 0 }
  if (name === 'claude') return { kind: 'claude', index: 0 }
  if (!INTERPRETER.test(name)) return null

  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (INTERPRETER_RUNS_NO_SCRIPT.test(word)) return null
    if (word.startsWith('-')) continue
    const script = nameOf(word)
    if (script === 'codex' || script === 'codex.js') return { kind: 'codex', index }
    if (script === 'claude' || script === 'claude.js' || word.endsWith('/@anthropic-ai/claude-code/cli.js')) {
      return { kind: 'claude', index }
    }
    return null
  }
  return null
}

export function classifyAgentProcess(row: AgentProcessRow): CommandAgent | null {
  return agentExecutable(splitWords(row.argv), row.command)?.kind ?? null
}

/**
 * The process that stands for what runs in front of a terminal's shell: the agent of the foreground group, its
 * own program before an interpreter that merely started it; without an agent the group's leader, which at the
 * prompt is the shell itself.
 */
export function selectForegroundAgentProcess(
  rows: readonly AgentProcessRow[],
  shellPid: number,
): AgentProcessRow | null {
  const shell = rows.find(row => row.pid === shellPid)
  if (!shell || shell.tpgid <= 0) return null
  const group = rows.filter(row => row.pgid === shell.tpgid)
  const agents = group.filter(row => classifyAgentProcess(row) !== null)
  return (
    agents.find(row => !INTERPRETER.test(nameOf(row.command))) ??
    agents[0] ??
    group.find(row => row.pid === shell.tpgid) ??
    null
  )
}

export interface RunningProcess {
  pid: number
  startedAt: number
}

/** The Codex in front of that shell. */
export async function findCodexProcess(shellPid: number): Promise<RunningProcess | null> {
  const rows = await readAgentProcesses()
  const row = rows && selectForegroundAgentProcess(rows, shellPid)
  if (!row || classifyAgentProcess(row) !== 'codex') return null
  return { pid: row.pid, startedAt: row.startedAt }
}

/** The ".jsonl" files that a process holds open, or null when they cannot be listed. */
export async function heldCodexRollouts(pid: number): Promise<string[] | null> {
  try {
    const paths = process.platform === 'linux' ? await openFilesFromProc(pid) : await openFilesFromLsof(pid)
    return paths.filter(path => path.startsWith('/') && path.endsWith('.jsonl'))
  } catch {
    return null
  }
}

export async function openFilesFromProc(pid: number): Promise<string[]> {
  const folder = `/proc/${pid}/fd`
  const descriptors = await readdir(folder)
  // A descriptor closed since the listing has no link any more.
  return Promise.all(descriptors.map(name => readlink(`${folder}/${name}`).catch(() => '')))
}

async function openFilesFromLsof(pid: number): Promise<string[]> {
  const { stdout } = await run('/usr/sbin/lsof', ['-nP', '-p', String(pid), '-Fn'], {
    timeout: INSPECTION_TIMEOUT_MS,
    maxBuffer: INSPECTION_OUTPUT_BYTES,
  })
  return stdout
    .split('\n')
    .filter(line => line.startsWith('n'))
    .map(line => line.slice(1))
}
