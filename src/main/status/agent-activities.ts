import type { AgentStatusUpdate } from '../../shared/agent-status'
import type { OwnState } from '../agent-programs/agent-program'
import { isAtRest, type ScreenStatus } from '../agent-programs/screen/screen-status'
import { type AgentActivity, type AgentSigns, judgeAgent } from './judge-agent'

/** The screens of all terminals. */
export interface Screens {
  ids(): string[]
  has(id: string): boolean
  hasExited(id: string): boolean
  lastOutputAt(id: string): number
  screenStatus(id: string): ScreenStatus
  typedAt(id: string): number
  /** Agents say so as they start. */
  takesPastesSince(id: string): number
  /** The cursor stands in an agent's input box. */
  awaitsMessage(id: string): boolean
}

/** What the last looks at a screen have shown, in milliseconds since the epoch. */
interface Seen extends Pick<AgentSigns, 'workSeenAt' | 'questionSeenAt' | 'atRestSince'> {
  lookedAt: number
}

/** An agent may say for a moment that it rests, and go on. */
const REST_MS = 500
/** Whoever waits for an agent looks at least so often. What happened between two looks further apart isn't known. */
const WATCHED_MS = 1500

/** What the agent in each terminal does. */
export class AgentActivities {
  private readonly seen = new Map<string, Seen>()
  private readonly said = new Map<string, OwnState['state'] | null>()

  constructor(
    private readonly deps: {
      screens(): Screens
      /** What the agent says of itself: null when it says nothing, undefined while that can't be read. */
      ownState(id: string): OwnState | null | undefined
      /** What the agent's hooks told last. */
      told(id: string): AgentStatusUpdate | null
      isShellInFront(id: string): boolean
      /** The API error that the agent's last turn ended in. */
      lastTurnError(id: string): string | null
      /** Sub-agents go on behind its answer. */
      subAgentsWork(id: string): boolean
      /** An agent seems to have come to rest. After so many milliseconds it has. */
      onPause?(left: number): void
    },
    private readonly now: () => number = Date.now,
  ) {}

  /** Idle for a terminal that is gone or whose shell has ended, too. */
  read(id: string): AgentActivity {
    return this.judge(id, false)
  }

  /** As people are told. Whoever types to the agent or waits for it heeds all that it says. */
  readForPeople(id: string): AgentActivity {
    return this.judge(id, true)
  }

  private judge(id: string, isForPeople: boolean): AgentActivity {
    const { told, isShellInFront, lastTurnError, subAgentsWork } = this.deps
    const screens = this.deps.screens()
    if (this.isOver(id)) return { state: 'idle' }
    const own = this.deps.ownState(id)
    const says = this.heldState(id, own)
    const signs = {
      ...this.look(id, own),
      says: isForPeople && says === 'working' && this.isOnlyStarting(id) ? null : says,
      told: told(id),
      lastOutputAt: screens.lastOutputAt(id),
      isShellInFront: () => isShellInFront(id),
      lastTurnError: () => lastTurnError(id),
      subAgentsWork: () => subAgentsWork(id),
    }
    return judgeAgent(signs, this.now())
  }

  /**
   * Codex says that it works while it starts its servers, too. Its screen is the same while it writes an answer, but then somebody
   * has asked, or it was seen at work before.
   */
  private isOnlyStarting(id: string): boolean {
    const screens = this.deps.screens()
    const usedAt = Math.max(screens.typedAt(id), this.seen.get(id)?.workSeenAt ?? 0)
    return usedAt < screens.takesPastesSince(id) && isAtRest(screens.screenStatus(id))
  }

  /** What the agent says that it does; null while it says nothing. */
  ownState(id: string): OwnState['state'] | null {
    return this.heldState(id, this.deps.ownState(id))
  }

  /**
   * Since when nothing goes on in a terminal. Some agents draw something for as long as they rest, so their silence counts only
   * where neither their input box nor they themselves tell.
   */
  restsSince(id: string): number {
    const screens = this.deps.screens()
    const own = this.deps.ownState(id)
    const { atRestSince } = this.look(id, own)
    const saidSince = own?.state === 'idle' ? own.since : null
    const lastOutputAt = screens.lastOutputAt(id)
    // Without an agent, neither tells, and there is no box to look for.
    const hasBox = atRestSince !== saidSince && screens.awaitsMessage(id)
    const toldSince = (hasBox ? atRestSince : saidSince) ?? lastOutputAt
    // It may have yet to take up what it was just told.
    return Math.min(Math.max(toldSince, screens.typedAt(id)), lastOutputAt)
  }

  private heldState(id: string, told: OwnState | null | undefined): OwnState['state'] | null {
    const before = this.said.get(id) ?? null
    if (told === undefined) return before
    const restedFor = told?.state === 'idle' ? this.now() - told.since : REST_MS
    const mayGoOn = before === 'working' && Math.abs(restedFor) < REST_MS
    if (mayGoOn) this.deps.onPause?.(REST_MS - restedFor)
    const state = mayGoOn || this.worksBesideQuestion(id, told) ? 'working' : (told?.state ?? null)
    this.said.set(id, state)
    return state
  }

  /** The agent has ended, whatever its screen still shows. */
  isShellInFront(id: string): boolean {
    return this.isOver(id) || this.deps.isShellInFront(id)
  }

  /** How many agents are at work, and how many wait for the person. */
  count(): { working: number; waiting: number } {
    const counts = { working: 0, waiting: 0 }
    for (const id of this.deps.screens().ids()) {
      const { state } = this.readForPeople(id)
      if (state === 'working' || state === 'waiting') counts[state]++
    }
    return counts
  }

  forget(id: string): void {
    this.seen.delete(id)
    this.said.delete(id)
  }

  private isOver(id: string): boolean {
    const screens = this.deps.screens()
    return screens.hasExited(id) || !screens.has(id)
  }

  /** Codex may go on while a question of its own stays open. It keeps its input box then, unlike for others. */
  private worksBesideQuestion(id: string, told: OwnState | null): boolean {
    if (told?.state !== 'waiting') return false
    const { busy, hasInputBox } = this.deps.screens().screenStatus(id)
    return busy && hasInputBox === true
  }

  private look(id: string, own: OwnState | null | undefined): Seen & { screen: ScreenStatus } {
    const screen = this.deps.screens().screenStatus(id)
    const before = this.seen.get(id)
    const now = this.now()
    const lastOutputAt = this.deps.screens().lastOutputAt(id)
    const isWatched = before && (lastOutputAt <= before.lookedAt || now - before.lookedAt <= WATCHED_MS)
    // Nothing has changed since the last output. Where the clock was set back, it begins anew.
    const restsSince = Math.min((isWatched && before.atRestSince) || lastOutputAt, now)
    const seen = {
      lookedAt: now,
      workSeenAt: screen.busy ? now : (before?.workSeenAt ?? 0),
      questionSeenAt: screen.question === null ? (before?.questionSeenAt ?? 0) : now,
      // While it writes an answer, only the agent itself may tell.
      atRestSince: isAtRest(screen) && own?.state !== 'working' ? restsSince : null,
    }
    this.seen.set(id, seen)
    return { screen, ...seen }
  }
}
