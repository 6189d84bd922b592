import { type AgentProcessRow, type ProcessRow, readAgentProcesses } from './process-table'

/** Each process's parent. */
export function parentsOf(
  rows: readonly Pick<AgentProcessRow, 'pid' | 'ppid'>[],
): ReadonlyMap<number, number> {
  return new Map(rows.map(row => [row.pid, row.ppid]))
}

/** Every process that has a child. None when that cannot be told. */
export async function parentProcesses(): Promise<ReadonlySet<number>> {
  return new Set((await readAgentProcesses())?.map(({ ppid }) => ppid))
}

/** The nearest terminal's shell above a process, at most so many steps up. */
export function shellAbove(
  pid: number,
  parents: ReadonlyMap<number, number>,
  shells: ReadonlyMap<number, string>,
  maxDepth: number,
): { shell: number; depth: number } | null {
  let ancestor = parents.get(pid) ?? 0
  for (let depth = 1; depth <= maxDepth && ancestor > 1; depth++) {
    if (shells.has(ancestor)) return { shell: ancestor, depth }
    ancestor = parents.get(ancestor) ?? 0
  }
  return null
}

/**
 * Of an agent's processes, those that work: no interpreter that merely started one, nor the copy of itself that a program is for a
 * moment when it starts another.
 */
export function ownProcesses<Row extends ProcessRow>(processes: readonly Row[]): Row[] {
  const lasting = processes.filter(
    ({ ppid, argv }) => !processes.some(parent => parent.pid === ppid && parent.argv === argv),
  )
  return lasting.filter(({ pid }) => !lasting.some(({ ppid }) => ppid === pid))
}
