import { join } from 'node:path'
import { type ClaudeProcess, ClaudeRegistry, tellsOf } from '../../agent-programs/claude/registry'
import { parentsOf, shellAbove } from '../../agent-programs/processes/process-tree'
import { SessionSync, type SessionSyncDependencies } from './session-sync'

/** The process table tells times in whole seconds, and may be one behind. */
const START_SLACK_MS = 2000
/** How many steps up from a Claude Code its terminal's shell is looked for. */
const MAX_DEPTH = 3

interface ClaudeSessionSyncDependencies extends SessionSyncDependencies {
  /** Claude Code's configuration folder. */
  configDir(): string
  isAlive?(pid: number): boolean
  onConversation(
    terminalId: string,
    conversationId: string,
    folder: string | null,
    startedAt: number,
  ): unknown
}

type Placement = NonNullable<ReturnType<typeof shellAbove>> & { startedAt: number }

/**
 * Follows the conversations that Claude Code shows in the terminals: a person can go on with another one at any time.
 * The process table is read only when a new Claude Code runs.
 */
export class ClaudeSessionSync extends SessionSync {
  private readonly registry: ClaudeRegistry
  /** The terminal's shell above each running Claude Code; null for one that runs elsewhere. */
  private readonly placements = new Map<string, Placement | null>()

  constructor(private readonly dependencies: ClaudeSessionSyncDependencies) {
    super('claude', dependencies)
    const folder = () => join(dependencies.configDir(), 'sessions')
    this.registry = new ClaudeRegistry(folder, dependencies.isAlive)
  }

  /** Versions such as 2.0.77 tell only their hooks that they show another conversation. */
  async noteChange(terminalId: string, conversationId: string, folder: string | null): Promise<void> {
    const told = this.findings(this.registry.read(), this.dependencies.ptyPids())
    if (told.some(finding => finding.terminalId === terminalId)) return
    await this.dependencies.onConversation(terminalId, conversationId, folder, 0)
  }

  protected async poll(): Promise<void> {
    const live = this.registry.read()
    const shells = this.dependencies.ptyPids()
    if (shells.size === 0) return
    if (!(await this.place(live, shells))) return
    for (const finding of this.news(this.findings(live, shells))) {
      const { terminalId, conversationId, folder, startedAt } = finding
      await this.dependencies.onConversation(terminalId, conversationId, folder, startedAt)
    }
  }

  /** Finds the terminals of new processes; false when the process table cannot be read. */
  private async place(live: readonly ClaudeProcess[], shells: ReadonlyMap<number, string>): Promise<boolean> {
    const keys = new Set(live.map(keyOf))
    for (const key of this.placements.keys()) if (!keys.has(key)) this.placements.delete(key)
    const unplaced = live.filter(process => !this.placements.has(keyOf(process)))
    if (unplaced.length === 0) return true

    const rows = await this.processes()
    if (rows.length === 0) return false
    const parents = parentsOf(rows)
    const byPid = new Map(rows.map(row => [row.pid, row]))
    for (const process of unplaced) {
      const row = byPid.get(process.pid)
      const isOther = row && !tellsOf(process.startedAt, row)
      const placement = isOther ? null : shellAbove(process.pid, parents, shells, MAX_DEPTH)
      // It tells of itself only once its first questions are answered.
      const startedAt = Math.min(process.startedAt, (row?.startedAt ?? Infinity) + START_SLACK_MS)
      this.placements.set(keyOf(process), placement && { ...placement, startedAt })
    }
    return true
  }

  /** One at most for a terminal: the Claude Code nearest to its shell, unless another is as near. */
  private findings(live: readonly ClaudeProcess[], shells: ReadonlyMap<number, string>) {
    const placed = live.flatMap(process => {
      const placement = this.placements.get(keyOf(process))
      const terminalId = placement && shells.get(placement.shell)
      return terminalId ? [{ terminalId, ...placement, process }] : []
    })
    return [...new Set(placed.map(({ terminalId }) => terminalId))].flatMap(terminalId => {
      const here = placed.filter(other => other.terminalId === terminalId)
      const depth = Math.min(...here.map(other => other.depth))
      const nearest = here.filter(other => other.depth === depth)
      const conversations = new Set(nearest.map(({ process }) => process.sessionId))
      if (conversations.size > 1) return []
      const { process, startedAt } = nearest[0]!
      return [
        {
          terminalId,
          conversationId: process.sessionId,
          processKey: keyOf(process),
          folder: process.cwd,
          startedAt,
        },
      ]
    })
  }
}

function keyOf({ pid, startedAt }: ClaudeProcess): string {
  return `${pid}:${startedAt}`
}
