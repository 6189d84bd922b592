import type { AgentStatusUpdate } from '../../shared/agent-status'
import type { ScreenStatus } from '../agent-programs/screen/screen-status'
import { type AgentActivity, judgeAgent } from './judge-agent'

/** A screen may change for so long after the output that it was drawn with. */
const PARSE_SETTLE_MS = 500

/** The screens of all terminals. */
export interface Screens {
  ids(): string[]
  hasExited(id: string): boolean
  lastOutputAt(id: string): number
  screenStatus(id: string): ScreenStatus
}

interface Reading {
  screen: ScreenStatus
  readAt: number
  workSeenAt: number
  questionSeenAt: number
}

/** What the agent in each terminal does. */
export class AgentActivities {
  private readonly readings = new Map<string, Reading>()

  constructor(
    private readonly deps: {
      screens(): Screens
      /** What the agent's hooks told last. */
      told(id: string): AgentStatusUpdate | null
      isShellInFront(id: string): boolean
      /** The API error that the agent's last turn ended in. */
      lastTurnError(id: string): string | null
    },
    private readonly now: () => number = Date.now,
  ) {}

  /** Idle for a terminal that is gone or whose shell has ended, too. */
  read(id: string): AgentActivity {
    const { told, isShellInFront, lastTurnError } = this.deps
    const screens = this.deps.screens()
    if (this.isOver(id)) return { state: 'idle' }
    const signs = {
      ...this.look(id),
      told: told(id),
      lastOutputAt: screens.lastOutputAt(id),
      isShellInFront: () => isShellInFront(id),
      lastTurnError: () => lastTurnError(id),
    }
    return judgeAgent(signs, this.now())
  }

  /** The agent has ended, whatever its screen still shows. */
  isShellInFront(id: string): boolean {
    return this.isOver(id) || this.deps.isShellInFront(id)
  }

  /** How many agents are at work, and how many wait for the person. */
  count(): { working: number; waiting: number } {
    const counts = { working: 0, waiting: 0 }
    for (const id of this.deps.screens().ids()) {
      const { state } = this.read(id)
      if (state === 'working' || state === 'waiting') counts[state]++
    }
    return counts
  }

  forget(id: string): void {
    this.readings.delete(id)
  }

  private isOver(id: string): boolean {
    const screens = this.deps.screens()
    return screens.hasExited(id) || !screens.ids().includes(id)
  }

  /** A quiet screen is read once, and shows the same ever since. */
  private look(id: string): Reading {
    const screens = this.deps.screens()
    const known = this.readings.get(id)
    const now = this.now()
    const isCurrent = known !== undefined && screens.lastOutputAt(id) < known.readAt - PARSE_SETTLE_MS
    const screen = isCurrent ? known.screen : screens.screenStatus(id)
    const reading = {
      screen,
      readAt: isCurrent ? known.readAt : now,
      workSeenAt: screen.busy ? now : (known?.workSeenAt ?? 0),
      questionSeenAt: screen.question === null ? (known?.questionSeenAt ?? 0) : now,
    }
    this.readings.set(id, reading)
    return reading
  }
}
