import type { AgentKind } from '../../shared/agents'
import type { FrontProgram } from '../agent-programs/front-programs'

/** A program that draws now and then is not looked at each time. */
const QUIET_MS = 2_000
/** At most so often is the process table read. */
const READ_AGAIN_MS = 1_000

interface ShellsInFrontDependencies {
  /** Who takes what is typed in each terminal; null when that can't be told. */
  read(): Promise<ReadonlyMap<string, Pick<FrontProgram, 'reader'>> | null>
  lastOutputAt(id: string): number
  onChanged(): void
  now?(): number
}

/**
 * Tells an agent's screen from one that it left behind when it ended. Whoever asks gets what is known, while the
 * process table is read in the background. No program ends without the shell printing its prompt, so a quiet terminal
 * is looked at once.
 */
export class ShellsInFront {
  private known: ReadonlyMap<string, Pick<FrontProgram, 'reader'>> = new Map()
  private readAt = 0
  private isReading = false
  private readonly now: () => number

  constructor(private readonly deps: ShellsInFrontDependencies) {
    this.now = deps.now ?? Date.now
  }

  /** Whether a shell is in front rather than a program; null before that is known. */
  has(id: string): boolean | null {
    const reader = this.readerOf(id)
    return reader ? reader === 'shell' : null
  }

  /** The agent in front, as far as a process of its own tells. */
  agentIn(id: string): AgentKind | null {
    const reader = this.readerOf(id)
    return reader === undefined || reader === 'shell' || reader === 'other' ? null : reader
  }

  private readerOf(id: string): FrontProgram['reader'] | undefined {
    // The clock was set back, and would say for long that nothing is new.
    if (this.now() < this.readAt) this.readAt = 0
    if (this.isOutdated(id) && !this.isReading && this.now() - this.readAt >= READ_AGAIN_MS) void this.read()
    return this.known.get(id)?.reader
  }

  private isOutdated(id: string): boolean {
    const known = this.known.get(id)
    if (known === undefined) return true
    const lastOutputAt = this.deps.lastOutputAt(id)
    return lastOutputAt >= this.readAt && (known.reader === 'shell' || this.now() - lastOutputAt >= QUIET_MS)
  }

  private async read(): Promise<void> {
    this.isReading = true
    this.readAt = this.now()
    const before = this.known
    try {
      // What can't be told leaves the screens to speak for themselves.
      this.known = (await this.deps.read()) ?? new Map()
    } finally {
      this.isReading = false
    }
    const isNew = ([id, { reader }]: [string, Pick<FrontProgram, 'reader'>]) =>
      before.get(id)?.reader !== reader
    if ([...this.known].some(isNew)) this.deps.onChanged()
  }
}
