import { isFolderInTime } from '../disk/paths'
import { type RecordStore, storedSession, storedSettings } from '../records/store'
import { clampPtySize } from '../terminal/pty-size'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { SessionTabs } from './session-tabs'

/**
 * Starts the shell of the session that the main window is about to show, while its page loads: a person's own start files
 * may take half a second. The page then goes on as if it had started the shell itself.
 */
export class FirstTerminal {
  constructor(
    private readonly store: RecordStore,
    private readonly tabs: Pick<SessionTabs, 'get'>,
    private readonly terminals: Pick<TerminalManager, 'attachAhead' | 'getSize'>,
  ) {}

  async start(): Promise<void> {
    const size = this.store.get('firstTerminalSize')
    const { showSessionTabs = true, defaultShell } = storedSettings(this.store)
    const session = storedSession(this.store, this.tabs.get().activeId)
    if (!size || !showSessionTabs || !session || session.remote) return
    // A worktree may have been moved. The window knows where to before it starts a shell there.
    if (!(await isFolderInTime(session.cwd))) return
    this.terminals.attachAhead(session.id, session.cwd, clampPtySize(size.cols, size.rows), defaultShell)
  }

  /** For the next start. */
  keepSize(): void {
    const { activeId } = this.tabs.get()
    const size = activeId && this.terminals.getSize(activeId)
    const stored = this.store.get('firstTerminalSize')
    if (!size || (size.cols === stored?.cols && size.rows === stored.rows)) return
    try {
      this.store.set('firstTerminalSize', size)
    } catch {
      // The store itself tells that it can't write.
    }
  }
}
