import type { AgentKind } from '../../shared/agents'
import { nameOf } from '../../shared/commands/agent-command'
import { type AgentProcessRow, readProcessesInFront } from './processes/process-table'
import { ownProcesses } from './processes/process-tree'
import { agentRunBy } from './programs'
import { isInteractiveShell } from './shells/is-shell'

/** Who gets a terminal's keys, as the processes tell. */
export interface FrontProgram {
  reader: AgentKind | 'shell' | 'other'
  /** Tells two runs of a program apart. */
  pid: number
  startedAt: number
  /** It shows texts, and each letter is a command to it. */
  isPager?: boolean
  /** A shell that takes no tabs, in pastes either. */
  isFish?: boolean
}

const PAGERS: ReadonlySet<string> = new Set(['less', 'more', 'most', 'pager'])
const MULTIPLEXERS: ReadonlySet<string> = new Set(['tmux', 'screen'])
const FISH = /^-?fish$/

/**
 * What is in front in each terminal, from one look at the process table; null when that cannot be read. `shells` are
 * the terminals by their shell's process.
 */
export async function readFrontPrograms(
  shells: ReadonlyMap<number, string>,
): Promise<Map<string, FrontProgram> | null> {
  const rows = await readProcessesInFront(shells.keys())
  if (!rows) return null
  const groups = new Map(
    rows.flatMap(({ pid, tpgid }) => {
      const id = shells.get(pid)
      return id === undefined ? [] : [[tpgid, id]]
    }),
  )
  const members = new Map<string, AgentProcessRow[]>()
  for (const row of rows) {
    const id = groups.get(row.pgid)
    if (id !== undefined) members.set(id, [...(members.get(id) ?? []), row])
  }
  // What was in front has ended, and its shell is about to take note.
  for (const row of rows) {
    const id = shells.get(row.pid)
    if (id !== undefined && !members.has(id)) members.set(id, [row])
  }
  return new Map([...members].map(([id, group]) => [id, frontProgram(group)]))
}

/** A shell that was given a command, as in `sh -c "claude; exec bash"`, shares its group with what it runs. */
function frontProgram(group: readonly AgentProcessRow[]): FrontProgram {
  const front = agentAmong(group)
  if (front) return { reader: front.agent, pid: front.pid, startedAt: front.startedAt }
  const program = programAmong(group)
  const { argv, command, pgid, startedAt } = program ?? group[0]!
  // Whoever started it waits in the same group, such as git.
  const isPager = group.some(({ command }) => PAGERS.has(nameOf(command)))
  const isFish = FISH.test(nameOf(command))
  const reader = isInteractiveShell(argv) ? 'shell' : 'other'
  return { reader, pid: program?.pid ?? pgid, startedAt, isPager, isFish }
}

/**
 * Who gets the keys where no agent does. What a start file of bash runs is in the group of its shell: a tmux has the keys there,
 * while an ssh may be only a tunnel that was left behind.
 */
export const programAmong = (group: readonly AgentProcessRow[]): AgentProcessRow | undefined =>
  group.find(({ command }) => MULTIPLEXERS.has(nameOf(command))) ??
  group.find(({ pid, pgid }) => pid === pgid)

/** The agent that gets the keys, among the processes in front of one shell. */
export function agentAmong(
  group: readonly AgentProcessRow[],
): (AgentProcessRow & { agent: AgentKind }) | undefined {
  const agents = group.flatMap(row => {
    const agent = agentRunBy(row.argv)
    return agent ? [{ ...row, agent }] : []
  })
  // One agent may have started another as its tool.
  const outer = agents.find(({ ppid }) => !agents.some(({ pid }) => pid === ppid))
  return ownProcesses(agents.filter(({ agent }) => agent === outer?.agent))[0]
}
