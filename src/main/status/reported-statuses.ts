import type { AgentStatusUpdate } from '../../shared/agent-status'
import type { AgentActivities } from './agent-activities'
import type { AgentStatusResolver } from './agent-status-resolver'

const CHECK_INTERVAL_MS = 1_000

/**
 * What the windows hear of the resolver's records. Where the last word isn't true any more, they hear what the agent
 * does now.
 */
export class ReportedStatuses {
  private readonly reported = new Map<string, AgentStatusUpdate>()
  private timer: NodeJS.Timeout | undefined

  constructor(
    private readonly resolver: AgentStatusResolver,
    private readonly activities: Pick<AgentActivities, 'read' | 'isShellInFront'>,
    /** Whether the person wants to see that an agent works, as far as its output tells. */
    private readonly showsWork: () => boolean,
    private readonly publish: (update: AgentStatusUpdate) => void,
  ) {
    resolver.on('status', update => {
      this.report(update.source === 'hook' ? update : this.corrected(update))
      this.timer ??= setInterval(() => this.check(), CHECK_INTERVAL_MS)
    })
  }

  snapshot(): AgentStatusUpdate[] {
    return this.resolver.snapshot().map(update => (mayEndUntold(update) ? this.corrected(update) : update))
  }

  /** The terminal's session is gone. */
  forget(terminalId: string): void {
    this.resolver.forget(terminalId)
    this.reported.delete(terminalId)
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  private report(update: AgentStatusUpdate): void {
    this.reported.set(update.terminalId, update)
    this.publish(update)
  }

  private check(): void {
    const open = this.resolver.snapshot().filter(mayEndUntold)
    if (open.length === 0) this.stop()
    for (const told of open) {
      const update = this.corrected(told)
      const reported = this.reported.get(told.terminalId)
      const isNews = update.status !== reported?.status || update.awaitingInput !== reported.awaitingInput
      if (isNews) this.report(update)
    }
  }

  private corrected(told: AgentStatusUpdate): AgentStatusUpdate {
    const { terminalId, source } = told
    const { state } = this.activities.read(terminalId)
    if (source !== 'hook') {
      if (this.activities.isShellInFront(terminalId)) return { ...told, status: 'idle' }
      if (told.status !== 'ready') return told
      // An agent that prints nothing for a moment looks as if it waited.
      if (state === 'working') return { ...told, status: this.showsWork() ? 'running' : 'idle' }
      return { ...told, awaitingInput: state === 'waiting' }
    }
    const status = state === 'working' ? 'running' : state === 'waiting' ? 'ready' : 'idle'
    return { ...told, status, awaitingInput: state === 'waiting' }
  }
}

/**
 * No hook tells that a turn was stopped, that a question was answered or that the agent was killed. And a window that
 * judges by the terminal's output doesn't notice that the agent has ended.
 */
function mayEndUntold({ source, status, awaitingInput }: AgentStatusUpdate): boolean {
  if (source !== 'hook') return status !== 'idle'
  return status === 'running' || awaitingInput === true
}
