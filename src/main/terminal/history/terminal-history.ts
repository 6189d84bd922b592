import type { TerminalSnapshot } from '../../../shared/terminal'
import type { TerminalMirror } from '../mirror/terminal-mirror'
import type { TerminalHistoryProvider, TerminalManager } from '../terminal-manager'
import type { ScrollbackStore } from './scrollback-store'

/** Gives the terminals their history: this run's from the mirror, an earlier run's from disk. */
export class TerminalHistory implements TerminalHistoryProvider {
  /** Terminals with a history of this run, which counts more than what is on disk. */
  private readonly current = new Set<string>()

  constructor(
    terminals: Pick<TerminalManager, 'events'>,
    private readonly mirror: Pick<TerminalMirror, 'seed' | 'snapshot' | 'clear'>,
    private readonly store: Pick<ScrollbackStore, 'load' | 'noteRestored' | 'markDirty' | 'forget'>,
    /** Notes it in the terminal's event log. */
    private readonly record: (id: string, kind: 'restored', detail: string) => void,
  ) {
    terminals.events.on('created', id => this.current.add(id))
  }

  async prepare(id: string, cols: number, rows: number): Promise<void> {
    if (this.current.has(id)) return
    const saved = this.store.load(id)
    if (!saved) return
    this.current.add(id)
    this.store.noteRestored(id)
    await this.mirror.seed(id, { cols, rows }, saved.data, restoredHistoryMarker(saved.savedAt))
    this.record(id, 'restored', `saved ${new Date(saved.savedAt).toISOString()}`)
  }

  snapshot(id: string): Promise<TerminalSnapshot | null> {
    return this.mirror.snapshot(id)
  }

  /** The session is gone. */
  forget(id: string): void {
    this.current.delete(id)
    this.store.forget(id)
  }

  clear(id: string): void {
    this.mirror.clear(id)
    this.store.markDirty(id)
  }
}

/** The dim line between the history of an earlier run and the new shell. */
function restoredHistoryMarker(savedAt: number): string {
  const date = new Date(savedAt)
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
  const time = `${two(date.getHours())}:${two(date.getMinutes())}`
  return `\x1b[2m── Restored from previous session · saved ${day} ${time} ──\x1b[0m\r\n`
}
