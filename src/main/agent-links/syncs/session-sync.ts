import type { AgentKind } from '../../../shared/agents'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { type ProcessRow, readAgentProcesses } from '../../agent-programs/processes/process-table'
import { askFolders } from '../../disk/answering'

export interface SessionSyncDependencies {
  /** The sessions as they are stored now, by id. */
  storedLinks(): ReadonlyMap<string, Pick<TerminalSession, 'cliSessionId'>>
  /** The terminals by the process of their shell. */
  ptyPids(): ReadonlyMap<number, string>
  intervalMs: number
  /** The process table; null when it cannot be read. */
  processes?(): Promise<readonly ProcessRow[] | null>
}

/** A conversation that an agent has open in a terminal. */
export interface Finding {
  terminalId: string
  conversationId: string
  /** Tells the agent's process from the ones before and after it. */
  processKey: string
}

/**
 * Looks again and again which conversations the agents in the terminals have open. There is one for each agent whose
 * conversation cannot be known from what is typed.
 */
export abstract class SessionSync {
  private readonly name: string
  private timer: NodeJS.Timeout | null = null
  private looking: Promise<void> | null = null
  /** The last finding of each terminal. */
  private readonly reported = new Map<string, Finding>()

  constructor(
    agent: AgentKind,
    protected readonly terminals: SessionSyncDependencies,
  ) {
    this.name = `${agent[0]!.toUpperCase()}${agent.slice(1)}SessionSync`
  }

  start(): void {
    this.timer ??= setInterval(() => this.tick(), this.terminals.intervalMs).unref()
  }

  stop(): void {
    if (this.timer) clearInterval(this.timer)
    this.timer = null
  }

  /** A look that begins now. `isThorough`: whether or not anything seems to have changed. */
  async look(isThorough = false): Promise<void> {
    await this.looking
    await this.tick(Date.now(), isThorough)
  }

  /** Whatever this terminal's agent has open is news again. */
  forget(terminalId: string): void {
    this.reported.delete(terminalId)
  }

  /** One look, unless the one before still goes on. */
  tick(now = Date.now(), isThorough = false): Promise<void> {
    this.looking ??= askFolders()
      .then(() => this.poll(now, isThorough))
      .catch(error => console.warn(`[${this.name}] sync failed:`, error))
      .finally(() => {
        this.looking = null
      })
    return this.looking
  }

  protected abstract poll(now: number, isThorough: boolean): Promise<void>

  protected async processes(): Promise<readonly ProcessRow[]> {
    const { processes = readAgentProcesses } = this.terminals
    return (await processes()) ?? []
  }

  /** The findings that the sessions have yet to hear of. Of several in one terminal the last one counts. */
  protected news<Found extends Finding>(findings: readonly Found[]): Found[] {
    const found = new Map(findings.map(finding => [finding.terminalId, finding]))
    let links: ReturnType<SessionSyncDependencies['storedLinks']> | undefined
    return [...found.values()].filter(finding => {
      const { terminalId, conversationId, processKey } = finding
      const last = this.reported.get(terminalId)
      this.reported.set(terminalId, finding)
      if (last?.conversationId !== conversationId || last.processKey !== processKey) return true

      links ??= this.terminals.storedLinks()
      // A link that was changed by hand stands for as long as the same process runs.
      const linked = links.get(terminalId)
      return linked !== undefined && !linked.cliSessionId
    })
  }
}
