import { type AgentProcessRow, isAlive, readAgentProcesses } from '../agent-programs/processes/process-table'
import { isInteractiveShell } from '../agent-programs/shells/is-shell'

/** A program that hears of its terminal's end has this long to save what it holds. */
const GRACE_MS = 1000
const LOOK_MS = 25

type Program = Pick<AgentProcessRow, 'pid' | 'startedAt'>

const ending = new Set<Program>()
process.on('exit', () => {
  for (const { pid } of ending) kill(pid)
})

/**
 * Hangs terminals up, and kills what stood in front of their shells if it goes on all the same. Settles when nothing of
 * it is left.
 */
export async function endPrograms(shells: readonly number[], hangUp: () => void): Promise<void> {
  // Who started whom can't be told any more once the first of them have ended.
  const before = await readAgentProcesses()
  hangUp()
  const programs = before ? shells.flatMap(shell => programsInFront(before, shell)) : []
  for (const program of programs) ending.add(program)

  const deadline = Date.now() + GRACE_MS
  while (programs.some(({ pid }) => isAlive(pid))) {
    if (Date.now() > deadline) {
      const now = (await readAgentProcesses()) ?? []
      const isLeft = (row: Program) =>
        programs.some(({ pid, startedAt }) => row.pid === pid && row.startedAt === startedAt)
      for (const { pid } of withStarted(now, now.filter(isLeft))) kill(pid)
      break
    }
    await new Promise(resolve => setTimeout(resolve, LOOK_MS))
  }
  for (const program of programs) ending.delete(program)
}

/** The shell, and what it waits for. */
function programsInFront(rows: readonly AgentProcessRow[], shellPid: number): AgentProcessRow[] {
  const shell = rows.find(({ pid }) => pid === shellPid)
  if (!shell) return []
  if (shell.tpgid <= 0) return [shell]
  const group = rows.filter(({ pid, pgid }) => pid !== shellPid && pgid === shell.tpgid)
  return [shell, ...withStarted(rows, group)]
}

/** With all that they started; but a shell's jobs in the background belong to the person, who may have sent them there to stay. */
function withStarted(rows: readonly AgentProcessRow[], programs: AgentProcessRow[]): AgentProcessRow[] {
  const found = new Set(programs)
  // A set goes on with what is added on the way.
  for (const program of found) {
    if (isInteractiveShell(program.argv)) continue
    for (const row of rows) if (row.ppid === program.pid) found.add(row)
  }
  return [...found]
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended, or belongs to another user.
  }
}
