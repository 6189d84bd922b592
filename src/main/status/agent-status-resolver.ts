import { EventEmitter } from 'node:events'
import type { AgentStatusSource, AgentStatusUpdate } from '../../shared/agent-status'
import type { AgentHookEvent, AgentHookEventKind } from './hooks/agent-hook-event'

/** One session as hook events are matched with it. */
export interface TerminalEntry {
  terminalId: string
  cwd: string
  /** The agent's conversation that the session is linked to. */
  cliSessionId?: string
  cliToolName?: string
}

const EVENT_STATUS: Readonly<
  Record<AgentHookEventKind, Pick<AgentStatusUpdate, 'status' | 'awaitingInput'>>
> = {
  'session-start': { status: 'ready', awaitingInput: false },
  'turn-start': { status: 'running', awaitingInput: false },
  'turn-end': { status: 'ready', awaitingInput: false },
  permission: { status: 'ready', awaitingInput: true },
  notification: { status: 'ready', awaitingInput: true },
  'session-end': { status: 'idle', awaitingInput: false },
}

const SOURCE_RANK: Readonly<Record<AgentStatusSource, number>> = { hook: 3, osc: 2, heuristic: 1 }
/** How long a status keeps weaker sources out. */
const HOOK_AUTHORITY_MS = 30 * 60_000
const OSC_AUTHORITY_MS = 30_000

/** Keeps what was reported last of the agent in each terminal, by the source that knows best. */
export class AgentStatusResolver extends EventEmitter<{ status: [update: AgentStatusUpdate] }> {
  private readonly statuses = new Map<string, AgentStatusUpdate>()

  constructor(
    private readonly lookup: () => TerminalEntry[],
    /** When something was last typed into a terminal. */
    private readonly typedAt: (terminalId: string) => number,
    private readonly now: () => number = Date.now,
  ) {
    super()
  }

  snapshot(): AgentStatusUpdate[] {
    return [...this.statuses.values()]
  }

  /** Null for a terminal that nothing is known of. */
  getStatus(terminalId: string): AgentStatusUpdate | null {
    return this.statuses.get(terminalId) ?? null
  }

  /** The terminal's session is gone. */
  forget(terminalId: string): void {
    this.statuses.delete(terminalId)
  }

  applyEvent(event: AgentHookEvent): void {
    const terminal = findTerminal(event, this.lookup())
    if (!terminal) return
    const { detail, at } = event
    this.commit({
      terminalId: terminal.terminalId,
      ...EVENT_STATUS[event.kind],
      source: 'hook',
      ...(detail === undefined ? {} : { detail }),
      at,
    })
  }

  /** What a window judged from the terminal's output. */
  applyObservedStatus(
    terminalId: string,
    status: AgentStatusUpdate['status'],
    source: AgentStatusSource,
  ): void {
    this.commit({ terminalId, status, source, awaitingInput: false, at: this.now() })
  }

  private commit(next: AgentStatusUpdate): void {
    const known = this.statuses.get(next.terminalId)
    if (known && !this.mayOverride(known, next.source)) return
    this.statuses.set(next.terminalId, next)
    const isSame =
      known?.status === next.status &&
      known.awaitingInput === next.awaitingInput &&
      known.source === next.source &&
      // No hook tells that a question was answered, which takes a key: the next one is another one.
      !(next.awaitingInput && this.typedAt(next.terminalId) > known.at)
    // A window waits to hear what becomes of its guess.
    if (!isSame || next.source !== 'hook') this.emit('status', next)
  }

  private mayOverride(known: AgentStatusUpdate, source: AgentStatusSource): boolean {
    if (SOURCE_RANK[source] >= SOURCE_RANK[known.source]) return true
    return this.now() - known.at > (known.source === 'hook' ? HOOK_AUTHORITY_MS : OSC_AUTHORITY_MS)
  }
}

/** By the conversation, else by the folder if only one session can be meant. */
function findTerminal(
  { tool, cliSessionId, cwd, startedIn }: AgentHookEvent,
  entries: readonly TerminalEntry[],
): TerminalEntry | undefined {
  const linked = cliSessionId ? entries.filter(entry => entry.cliSessionId === cliSessionId) : []
  // Several may have the same conversation open.
  if (linked.length > 0) return linked.find(({ terminalId }) => terminalId === startedIn) ?? linked[0]
  const inFolder = cwd === undefined ? [] : entries.filter(entry => entry.cwd === cwd)
  const candidates = inFolder.length > 1 ? inFolder.filter(entry => entry.cliToolName === tool) : inFolder
  return candidates.length === 1 ? candidates[0] : undefined
}
