import { statSync } from 'node:fs'
import { resumableCodexCommand } from '../../agent-programs/codex/arguments'
import { openCodexConversation } from '../../agent-programs/codex/open-conversation'
import { dayFolders } from '../../agent-programs/codex/rollouts'
import { agentExecutable } from '../../agent-programs/processes/agent-processes'
import { type OpenFiles, readOpenFiles } from '../../agent-programs/processes/open-files'
import { splitWords } from '../../agent-programs/processes/process-table'
import { parentsOf, shellAbove } from '../../agent-programs/processes/process-tree'
import { type Finding, SessionSync, type SessionSyncDependencies } from './session-sync'

const DEFAULT_INTERVAL_MS = 10_000
/** The processes are looked at this often although no conversation began. */
const DEFAULT_FULL_SCAN_MS = 30_000
/** How many steps up from a Codex its terminal's shell is looked for. */
const MAX_DEPTH = 4

interface CodexSessionSyncDependencies extends SessionSyncDependencies {
  codexHome(): string
  fullScanMs?: number
  openFiles?(pid: number): Promise<OpenFiles>
  /** `command` starts Codex again, without the part that names the conversation. */
  onConversation(terminalId: string, conversationId: string, command: string, folder: string | null): void
}

/** Finds the conversations of the Codexes in the terminals, by the files that they have open. */
export class CodexSessionSync extends SessionSync {
  private seen = ''
  private scannedAt = 0

  constructor(private readonly dependencies: CodexSessionSyncDependencies) {
    super('CodexSessionSync', dependencies, DEFAULT_INTERVAL_MS)
  }

  protected async poll(now: number): Promise<void> {
    const { codexHome, ptyPids, fullScanMs = DEFAULT_FULL_SCAN_MS, onConversation } = this.dependencies
    const mark = dayFolders(codexHome(), now).map(writeTime).join(':')
    const shells = ptyPids()
    if (shells.size === 0 || (mark === this.seen && now - this.scannedAt < fullScanMs)) return

    const rows = await this.processes()
    if (rows.length === 0) return
    this.seen = mark
    this.scannedAt = now

    const parents = parentsOf(rows)
    const findings: (Finding & { command: string; folder: string | null })[] = []
    const codexes = rows.filter(({ argv }) => agentExecutable(splitWords(argv))?.kind === 'codex')
    for (const { pid, argv } of codexes) {
      // An interpreter that merely started the Codex below it.
      if (codexes.some(({ ppid }) => ppid === pid)) continue
      const place = shellAbove(pid, parents, shells, MAX_DEPTH)
      if (!place) continue
      const { cwd: folder, files } = await (this.dependencies.openFiles ?? readOpenFiles)(pid)
      const conversationId = await openCodexConversation(argv, files)
      if (conversationId === null) continue
      const terminalId = shells.get(place.shell)!
      const command = resumableCodexCommand(argv)
      findings.push({ terminalId, conversationId, processKey: `${pid}`, command, folder })
    }
    for (const { terminalId, conversationId, command, folder } of this.news(findings)) {
      onConversation(terminalId, conversationId, command, folder)
    }
  }
}

function writeTime(folder: string): number {
  return statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
