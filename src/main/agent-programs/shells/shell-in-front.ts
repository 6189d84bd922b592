import { readAgentProcesses } from '../processes/process-table'
import { isInteractiveShell, isShell } from './is-shell'

/**
 * For each terminal whether a shell takes what is typed, its own or another one started inside it, from one look at the
 * process table; null when that cannot be read. `shells` are the terminals by their shell's process.
 */
export async function readShellsInFront(
  shells: ReadonlyMap<number, string>,
): Promise<Map<string, boolean> | null> {
  const rows = await readAgentProcesses()
  if (!rows) return null
  const byPid = new Map(rows.map(row => [row.pid, row]))
  const found = new Map<string, boolean>()
  for (const [pid, id] of shells) {
    const front = byPid.get(pid)?.tpgid
    // The first program of a pipe may have ended. A shell that waits for commands has not.
    if (front !== undefined) found.set(id, isInteractiveShell(byPid.get(front)?.argv ?? ''))
  }
  return found
}

/**
 * The process group in front of a shell: null while the shell itself is, "unknown" when that cannot be told. Two
 * equal answers stand for the same program.
 */
export async function readForegroundProgram(shellPid: number): Promise<string | null> {
  const shell = (await readAgentProcesses())?.find(({ pid }) => pid === shellPid)
  if (!shell) return 'unknown'
  return shell.tpgid === shellPid && isShell(shell.command) ? null : `${shell.tpgid}`
}
