import { nameOf } from '../../shared/commands/agent-command'
import { isCodexServer } from '../agent-programs/codex/arguments'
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

/**
 * With all that they started, save what is meant to go on without them: a shell's jobs in the background, which the person may
 * have sent there to stay, what runs in a multiplexer, and the server on which the Codexes of all terminals work.
 */
function withStarted(rows: readonly AgentProcessRow[], programs: AgentProcessRow[]): AgentProcessRow[] {
  const found = new Set(programs)
  // A set goes on with what is added on the way.
  for (const { pid, argv } of found) {
    if (isInteractiveShell(argv) || isMultiplexer(argv)) continue
    for (const row of rows) if (row.ppid === pid && !isCodexServer(row.argv)) found.add(row)
  }
  return [...found]
}

/** Those whose server is their own child; that of tmux isn't. */
function isMultiplexer(argv: string): boolean {
  return ['screen', 'dtach', 'abduco'].includes(nameOf(argv.split(' ', 1)[0]!))
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended, or belongs to another user.
  }
}
