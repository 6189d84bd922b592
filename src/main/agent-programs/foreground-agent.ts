import { claudeConversationOf } from './claude/registry'
import { conversationIn, heldCodexRollouts } from './codex/open-conversation'
import { agentAmong, programAmong } from './front-programs'
import type { RunningProcess } from './processes/agent-processes'
import { type AgentProcessRow, readProcessesInFront } from './processes/process-table'
import { isInteractiveShell } from './shells/is-shell'

/** What runs in front of a terminal's shell. */
export interface ForegroundAgent {
  /** "none": no shell runs in the terminal, or there is none. "other": a program that is no agent we can tell by its process. */
  kind: 'claude' | 'codex' | 'other' | 'shell' | 'unknown' | 'none'
  /** The conversation that the agent has open, when it says so. */
  runningId: string | null
  startedAt: number | null
  pid?: number
  argv?: string
}

export const NO_TERMINAL: ForegroundAgent = { kind: 'none', runningId: null, startedAt: null }
const UNKNOWN: ForegroundAgent = { kind: 'unknown', runningId: null, startedAt: null }

export async function readForegroundAgent(shellPid: number): Promise<ForegroundAgent> {
  const rows = await readProcessesInFront([shellPid])
  const shell = rows?.find(row => row.pid === shellPid)
  if (!rows || !shell) return UNKNOWN

  const group = inFrontOf(rows, shellPid)
  const agent = agentAmong(group)
  const front = agent ?? programAmong(group)
  if (!front) return UNKNOWN
  if (front === shell && isInteractiveShell(shell.argv)) return describe('shell', null, shell)
  if (agent?.agent === 'claude') return describe('claude', claudeConversationOf(agent), agent)
  if (agent?.agent !== 'codex') return describe('other', null, front)

  const rollouts = await heldCodexRollouts(agent.pid)
  return rollouts ? describe('codex', await conversationIn(rollouts), agent) : UNKNOWN
}

/** The Codex in front of that shell. */
export async function findCodexProcess(shellPid: number): Promise<RunningProcess | null> {
  const rows = await readProcessesInFront([shellPid])
  const front = rows && agentAmong(inFrontOf(rows, shellPid))
  return front?.agent === 'codex' ? { pid: front.pid, startedAt: front.startedAt } : null
}

/** The agents in front of those shells, from one look at the process table; null when it cannot be read. */
export async function readForegroundAgentKinds(
  shells: ReadonlyMap<number, string>,
): Promise<Map<string, 'claude' | 'codex'> | null> {
  const kinds = new Map<string, 'claude' | 'codex'>()
  if (shells.size === 0) return kinds
  const rows = await readProcessesInFront(shells.keys())
  if (!rows) return null
  for (const [pid, id] of shells) {
    const agent = agentAmong(inFrontOf(rows, pid))?.agent
    if (agent === 'claude' || agent === 'codex') kinds.set(id, agent)
  }
  return kinds
}

/** The processes in front of a shell; the shell itself at its prompt, and none without a terminal. */
function inFrontOf(rows: readonly AgentProcessRow[], shellPid: number): AgentProcessRow[] {
  const front = rows.find(({ pid }) => pid === shellPid)?.tpgid ?? 0
  return front > 0 ? rows.filter(({ pgid }) => pgid === front) : []
}

function describe(
  kind: ForegroundAgent['kind'],
  runningId: string | null,
  { startedAt, pid, argv }: AgentProcessRow,
): ForegroundAgent {
  return { kind, runningId, startedAt, pid, argv }
}
