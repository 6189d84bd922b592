import type { AgentKind } from '../../shared/agents'
import type { OwnState } from '../agent-programs/agent-program'
import type { FrontProgram } from '../agent-programs/front-programs'
import { isAlive } from '../agent-programs/processes/process-table'
import { AGENT_PROGRAMS } from '../agent-programs/programs'

/** A program that draws now and then is not looked at each time. */
const QUIET_MS = 2_000
/** What runs for less than this may only be on its way to start an agent. */
const STARTING_MS = 5_000
/** At most so often is the process table read. */
const READ_AGAIN_MS = 1_000

interface ProgramsInFrontDependencies {
  /** Who takes what is typed in each terminal; null when that can't be told. */
  read(): Promise<ReadonlyMap<string, FrontProgram> | null>
  lastOutputAt(id: string): number
  /** The title that the program gave its terminal. */
  title(id: string): string | undefined
  onChanged(): void
  isAlive?(pid: number): boolean
  now?(): number
}

/**
 * Tells an agent's screen from one that it left behind when it ended. Whoever asks gets what is known, while the
 * process table is read in the background. No program ends without the shell printing its prompt, so a quiet terminal
 * is looked at once.
 */
export class ProgramsInFront {
  private known: ReadonlyMap<string, FrontProgram> = new Map()
  private readAt = 0
  private isReading = false
  private readonly now: () => number

  constructor(private readonly deps: ProgramsInFrontDependencies) {
    this.now = deps.now ?? Date.now
  }

  /** Whether a shell is in front rather than a program; null before that is known. */
  isShell(id: string): boolean | null {
    const program = this.programIn(id)
    return program ? program.reader === 'shell' : null
  }

  /** The agent in front, as far as a process of its own tells. */
  agentIn(id: string): AgentKind | null {
    return agentOf(this.programIn(id))
  }

  /** What the agent in front says that it does: null when it says nothing, undefined while that can't be read. */
  ownState(id: string): OwnState | null | undefined {
    const program = this.programIn(id)
    const agent = agentOf(program)
    const { ownState, stateInTitle } = agent ? AGENT_PROGRAMS[agent] : {}
    if (ownState) return ownState(program!)
    const state = stateInTitle?.(this.deps.title(id) ?? '')
    return state ? { state, since: 0 } : null
  }

  private programIn(id: string): FrontProgram | undefined {
    // The clock was set back, and would say for long that nothing is new.
    if (this.now() < this.readAt) this.readAt = 0
    if (!this.isReading && this.now() - this.readAt >= READ_AGAIN_MS && this.isOutdated(id)) void this.read()
    return this.known.get(id)
  }

  private isOutdated(id: string): boolean {
    const known = this.known.get(id)
    if (known === undefined) return true
    if (agentOf(known) && !(this.deps.isAlive ?? isAlive)(known.pid)) return true
    const lastOutputAt = this.deps.lastOutputAt(id)
    const isStarting = known.reader === 'other' && this.readAt - known.startedAt < STARTING_MS
    const maySoonChange = known.reader === 'shell' || isStarting
    return lastOutputAt >= this.readAt && (maySoonChange || this.now() - lastOutputAt >= QUIET_MS)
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
    if ([...this.known].some(([id, { reader }]) => before.get(id)?.reader !== reader)) this.deps.onChanged()
  }
}

function agentOf(program: FrontProgram | undefined): AgentKind | null {
  return program && program.reader !== 'shell' && program.reader !== 'other' ? program.reader : null
}
