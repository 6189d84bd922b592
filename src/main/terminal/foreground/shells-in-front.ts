import { readAgentProcesses } from '../../agents/process-inspection'
import { isInteractiveShell } from '../../agents/shell-in-front'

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
    const leader = byPid.get(byPid.get(pid)?.tpgid ?? 0)
    if (leader) found.set(id, isInteractiveShell(leader.argv))
  }
  return found
}
