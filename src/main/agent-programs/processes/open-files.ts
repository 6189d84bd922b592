import { readdirSync, readlinkSync } from 'node:fs'
import { type CommandFailure, runProgram } from '../../login-shell/run-command'

const LSOF_TIMEOUT_MS = 10_000
const LSOF_OUTPUT_BYTES = 8 * 1024 * 1024
/**
 * A link of Linux's process table is there at once, and to wait for it would be five times the work. The terminals are
 * served after so many.
 */
const LINKS_IN_A_ROW = 100

export interface OpenFiles {
  /** The process's working folder, when it can be told. */
  cwd: string | null
  files: string[]
}

/** What a process has open; whatever part of it could be listed. */
export async function readOpenFiles(pid: number): Promise<OpenFiles> {
  if (process.platform !== 'linux') return parseOpenFiles(await lsof(pid))
  const files: string[] = []
  for (const [index, name] of descriptors(pid).entries()) {
    if (index % LINKS_IN_A_ROW === 0) await new Promise(setImmediate)
    files.push(linkOf(`${pid}/fd/${name}`) ?? '')
  }
  return { cwd: linkOf(`${pid}/cwd`), files }
}

/** None when the process has ended, or belongs to somebody else. */
function descriptors(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/fd`)
  } catch {
    return []
  }
}

/** Null when there is no such link, as of a descriptor that was closed since they were listed. */
function linkOf(path: string): string | null {
  try {
    return readlinkSync(`/proc/${path}`)
  } catch {
    return null
  }
}

async function lsof(pid: number): Promise<string> {
  const limits = { timeoutMs: LSOF_TIMEOUT_MS, maxOutputBytes: LSOF_OUTPUT_BYTES }
  try {
    return (await runProgram('/usr/sbin/lsof', ['-nP', '-a', '-p', String(pid), '-Ffn'], limits)).stdout
  } catch (error) {
    // It fails over a single file that it cannot look at, and has listed the others then.
    return (error as CommandFailure).stdout
  }
}

/** Where the locale has no UTF-8, as in an application started from the Finder, lsof writes other bytes as "\xc3". */
export const unescapeLsof = (output: string): string =>
  output.replace(/(?:\\x[0-9a-f]{2})+/g, bytes => Buffer.from(bytes.replaceAll('\\x', ''), 'hex').toString())

/** A line "f…" names a descriptor, the "n…" after it the file. */
export function parseOpenFiles(output: string): OpenFiles {
  const open: OpenFiles = { cwd: null, files: [] }
  let descriptor = ''
  for (const line of unescapeLsof(output).split('\n')) {
    if (line.startsWith('f')) descriptor = line.slice(1)
    else if (line.startsWith('n') && descriptor === 'cwd') open.cwd = line.slice(1)
    else if (line.startsWith('n')) open.files.push(line.slice(1))
  }
  return open
}
