import { claudeConversationOf } from './claude/registry'
import { conversationIn, heldCodexRollouts } from './codex/open-conversation'
import { classifyAgentProcess, selectForegroundAgentProcess } from './processes/agent-processes'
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
  if (shell.tpgid === shell.pid && isInteractiveShell(shell.argv)) return describe('shell', null, shell)

  const front = selectForegroundAgentProcess(rows, shellPid)
  if (!front) return UNKNOWN
  const kind = classifyAgentProcess(front) ?? 'other'
  if (kind === 'claude') return describe(kind, claudeConversationOf(front), front)
  if (kind !== 'codex') return describe(kind, null, front)

  const rollouts = await heldCodexRollouts(front.pid)
  return rollouts ? describe(kind, await conversationIn(rollouts), front) : UNKNOWN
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
    const front = selectForegroundAgentProcess(rows, pid)
    const kind = front && classifyAgentProcess(front)
    if (kind) kinds.set(id, kind)
  }
  return kinds
}

function describe(
  kind: ForegroundAgent['kind'],
  runningId: string | null,
  { startedAt, pid, argv }: AgentProcessRow,
): ForegroundAgent {
  return { kind, runningId, startedAt, pid, argv }
}
