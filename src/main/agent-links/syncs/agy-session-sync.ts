import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { isInteractiveAgy, resumableAgyCommand } from '../../agent-programs/agy/command'
import { type OpenFiles, readOpenFiles } from '../../agent-programs/processes/open-files'
import { parentsOf, shellAbove } from '../../agent-programs/processes/process-tree'
import { type Finding, SessionSync, type SessionSyncDependencies } from './session-sync'

const DEFAULT_INTERVAL_MS = 5_000
/** The processes are looked at this often although no conversation was opened or closed. */
const DEFAULT_FULL_SCAN_MS = 30_000
/** How many steps up from an agy its terminal's shell is looked for. */
const MAX_DEPTH = 4

interface AgySessionSyncDependencies extends SessionSyncDependencies {
  /** Antigravity's data folder. */
  dataDir(): string
  fullScanMs?: number
  openFiles?(pid: number): Promise<OpenFiles>
  /** `command` starts agy again, without the part that names the conversation. */
  onConversation(terminalId: string, conversationId: string, command: string, folder: string | null): void
}

/** Finds the conversations of the agys in the terminals: each holds a lock open that bears its conversation's id. */
export class AgySessionSync extends SessionSync {
  private folderMark = ''
  private scannedAt = 0

  constructor(private readonly dependencies: AgySessionSyncDependencies) {
    super('AgySessionSync', dependencies, DEFAULT_INTERVAL_MS)
  }

  protected async poll(now: number): Promise<void> {
    const { dataDir, ptyPids, fullScanMs = DEFAULT_FULL_SCAN_MS, onConversation } = this.dependencies
    const presence = presenceFolder(join(dataDir(), 'presence'))
    const shells = ptyPids()
    if (!presence || shells.size === 0) return
    if (presence.mark === this.folderMark && now - this.scannedAt < fullScanMs) return

    const rows = await this.processes()
    if (rows.length === 0) return
    this.folderMark = presence.mark
    this.scannedAt = now

    const parents = parentsOf(rows)
    const findings: (Finding & { command: string; folder: string | null })[] = []
    for (const { pid, argv } of rows) {
      const place = isInteractiveAgy(argv) && shellAbove(pid, parents, shells, MAX_DEPTH)
      if (!place) continue
      const { cwd: folder, files } = await (this.dependencies.openFiles ?? readOpenFiles)(pid)
      const conversationId = lockedConversation(files, presence.paths)
      if (conversationId === null) continue
      const terminalId = shells.get(place.shell)!
      const command = resumableAgyCommand(argv)
      findings.push({ terminalId, conversationId, processKey: `${pid}`, command, folder })
    }
    for (const { terminalId, conversationId, command, folder } of this.news(findings)) {
      onConversation(terminalId, conversationId, command, folder)
    }
  }
}

/** The folder of the locks, with a mark that changes as locks come and go; null when there is none. */
function presenceFolder(path: string): { mark: string; paths: string[] } | null {
  try {
    const { ino, mtimeMs } = statSync(path)
    return { mark: `${ino}:${mtimeMs}`, paths: [path, realpathSync(path)] }
  } catch {
    return null
  }
}

/** The one conversation whose lock is among the files. */
function lockedConversation(files: readonly string[], folders: readonly string[]): string | null {
  const ids = files
    .filter(file => file.endsWith('.lock') && folders.includes(dirname(file)))
    .map(file => basename(file, '.lock').toLowerCase())
    .filter(id => CONVERSATION_ID.test(id))
  const [id = null, ...others] = new Set(ids)
  return others.length === 0 ? id : null
}
