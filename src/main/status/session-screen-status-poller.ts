import type { SessionScreenStatus, SessionScreenStatusMessage } from '../../shared/session-screen-status'
import { askFolders } from '../disk/answering'
import type { AgentActivities, Screens } from './agent-activities'
import type { AgentActivity } from './judge-agent'
import type { UnseenDone } from './unseen-done'

/** Each dot must be right within a second, and an agent may need a part of that to draw or say what it does. */
const SESSION_SCREEN_STATUS_INTERVAL_MS = 400

interface PollerDependencies {
  screens: Pick<Screens, 'ids' | 'hasExited'>
  activities: Pick<AgentActivities, 'readForPeople'>
  unseenDone: UnseenDone
  publish(message: SessionScreenStatusMessage): void
  now?(): number
  /** Hears how long each round took, for how many sessions. */
  onTick?(milliseconds: number, sessionCount: number): void
}

/** Judges every session again and again for its status dot, and publishes what changed. */
export class SessionScreenStatusPoller {
  private timer: NodeJS.Timeout | undefined
  /** What was published last of every session that is not idle. */
  private readonly shown = new Map<string, SessionScreenStatus>()
  /** What each agent did in the last round. */
  private readonly judged = new Map<string, AgentActivity['state']>()
  private sidebarShown = true
  private readonly now: () => number

  constructor(private readonly deps: PollerDependencies) {
    this.now = deps.now ?? Date.now
  }

  get running(): boolean {
    return this.timer !== undefined
  }

  setSidebarShown(shown: boolean): void {
    if (shown === this.sidebarShown) return
    this.sidebarShown = shown
    if (this.running) this.publish([])
  }

  start(): void {
    if (this.running) return
    this.timer = setInterval(async () => {
      await askFolders()
      this.nudge()
    }, SESSION_SCREEN_STATUS_INTERVAL_MS)
    this.publish([], true)
    this.safeTick()
  }

  stop(): void {
    if (!this.running) return
    clearInterval(this.timer)
    this.timer = undefined
    this.shown.clear()
    this.judged.clear()
    this.deps.unseenDone.clear()
    this.publish([], true)
  }

  /** What counts as seen, or what is known of the terminals, has changed. */
  nudge(): void {
    if (this.running) this.safeTick()
  }

  snapshot(): SessionScreenStatusMessage {
    return this.message([...this.shown.values()], true)
  }

  /** One round; answers what changed. */
  tick(): SessionScreenStatus[] {
    const begun = performance.now()
    const ids = this.deps.screens.ids()
    const changes = ids.map(id => this.judge(id)).filter(status => this.show(status))

    const present = new Set(ids)
    for (const id of this.judged.keys()) {
      if (present.has(id)) continue
      this.judged.delete(id)
      this.deps.unseenDone.forget(id)
      const gone: SessionScreenStatus = { sessionId: id, state: 'idle' }
      if (this.show(gone)) changes.push(gone)
    }
    if (changes.length > 0) this.publish(changes)
    this.deps.onTick?.(performance.now() - begun, ids.length)
    return changes
  }

  private safeTick(): void {
    try {
      this.tick()
    } catch (error) {
      console.error('[session-screen-status] tick failed:', error)
    }
  }

  private judge(sessionId: string): SessionScreenStatus {
    const { activities, screens, unseenDone } = this.deps
    const activity = activities.readForPeople(sessionId)
    const previous = this.judged.get(sessionId)
    this.judged.set(sessionId, activity.state)
    if (screens.hasExited(sessionId)) {
      unseenDone.forget(sessionId)
      return { sessionId, state: 'idle' }
    }
    const unseenSince = unseenDone.observe(sessionId, previous, activity.state, this.now())
    return unseenSince === null ? { sessionId, ...activity } : { sessionId, state: 'done', unseenSince }
  }

  /** Whether that is news. */
  private show(status: SessionScreenStatus): boolean {
    const { sessionId } = status
    if (status.state === 'idle') return this.shown.delete(sessionId)
    const known = this.shown.get(sessionId)
    const isSame =
      known?.state === status.state &&
      known.question === status.question &&
      known.error === status.error &&
      known.unseenSince === status.unseenSince
    if (!isSame) this.shown.set(sessionId, status)
    return !isSame
  }

  private publish(changes: SessionScreenStatus[], reset = false): void {
    this.deps.publish(this.message(changes, reset))
  }

  private message(changes: SessionScreenStatus[], reset: boolean): SessionScreenStatusMessage {
    const { running, sidebarShown } = this
    return { enabled: running && sidebarShown, running, reset, changes }
  }
}
