import type { AgentKind } from '../../../shared/agents'
import type { OpenConversations, RunningAgent } from '../../agent-programs/agent-program'
import { type OpenFiles, readOpenFiles } from '../../agent-programs/processes/open-files'
import { ownProcesses, parentsOf, shellAbove } from '../../agent-programs/processes/process-tree'
import { AGENT_PROGRAMS } from '../../agent-programs/programs'
import { SessionSync, type SessionSyncDependencies } from './session-sync'

/** The processes are looked at this often although no conversation was opened or begun. */
const DEFAULT_FULL_SCAN_MS = 30_000
/** How many steps up from an agent its terminal's shell is looked for. */
const MAX_DEPTH = 4

interface RunningAgentsSyncDependencies extends SessionSyncDependencies {
  fullScanMs?: number
  openFiles?(pid: number): Promise<OpenFiles>
  /** `command` starts the agent again, without the part that names the conversation. `argv` is what it runs with. */
  onConversation(
    terminalId: string,
    conversationId: string,
    command: string,
    folder: string | null,
    argv: string,
  ): unknown
  /** An agent runs there whose conversation can't be told. */
  onUntold?(terminalId: string, command: string, argv: string): unknown
  /** The terminals whose agent waits for the first message of a conversation. */
  onNew?(terminalIds: ReadonlySet<string>): void
}

/** Finds the conversations of an agent's processes in the terminals. How each is told, its `OpenConversations` know. */
export class RunningAgentsSync extends SessionSync {
  private seen = ''
  private scannedAt = 0

  constructor(
    private readonly agent: AgentKind,
    private readonly conversations: OpenConversations,
    private readonly dependencies: RunningAgentsSyncDependencies,
  ) {
    super(agent, dependencies)
  }

  protected async poll(now: number, isThorough: boolean): Promise<void> {
    const { ptyPids, fullScanMs = DEFAULT_FULL_SCAN_MS, openFiles = readOpenFiles } = this.dependencies
    const shells = ptyPids()
    const mark = this.conversations.mark(now, [...shells.values()])
    if (mark === null || shells.size === 0) return this.dependencies.onNew?.(new Set())
    if (!isThorough && mark === this.seen && now - this.scannedAt < fullScanMs) return

    const rows = await this.processes()
    if (rows.length === 0) return
    this.seen = mark
    this.scannedAt = now

    const parents = parentsOf(rows)
    const { isInteractive } = AGENT_PROGRAMS[this.agent]
    const running: RunningAgent[] = []
    for (const { pid, startedAt, argv } of ownProcesses(rows.filter(row => isInteractive(row.argv)))) {
      // A shell may have given way to the agent.
      const shell = shells.has(pid) ? pid : shellAbove(pid, parents, shells, MAX_DEPTH)?.shell
      const terminalId = shell && shells.get(shell)
      if (terminalId) running.push({ terminalId, pid, startedAt, argv, ...(await openFiles(pid)) })
    }
    const shown = await this.conversations.of(running, rows)
    const waiting = running.filter((agent, index) => !shown[index] && this.conversations.isNew?.(agent))
    this.dependencies.onNew?.(new Set(waiting.map(({ terminalId }) => terminalId)))
    for (const { terminalId, argv } of running.filter((_, index) => !shown[index])) {
      await this.dependencies.onUntold?.(terminalId, this.conversations.startCommand(argv), argv)
    }
    const findings = running.flatMap(({ terminalId, pid, argv, cwd: folder }, index) => {
      const conversationId = shown[index] ?? null
      const command = this.conversations.startCommand(argv)
      return conversationId === null
        ? []
        : [{ terminalId, conversationId, processKey: `${pid}`, command, folder, argv }]
    })
    for (const { terminalId, conversationId, command, folder, argv } of this.news(findings)) {
      await this.dependencies.onConversation(terminalId, conversationId, command, folder, argv)
    }
  }
}
