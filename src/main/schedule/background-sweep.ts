import type { AutocronRun, RunConversation } from '../../shared/schedule/jobs'
import { cutText } from '../../shared/text/clean-line'
import type { CronStore } from './cron-store'

const CRON_IDLE_CLOSE_MS = 10 * 60_000
const QUESTION_MAX = 200

/** What goes on in a background session. `since` is the time of its last output, 0 for never. */
export type BackgroundState =
  | { kind: 'gone' }
  | { kind: 'working' }
  | { kind: 'question'; question: string }
  | { kind: 'idle'; since: number }

export interface BackgroundSessions {
  hiddenSessionIds(): string[]
  state(sessionId: string): BackgroundState
  /** Lists a session like any other from now on. */
  reveal(sessionId: string): void
  /** Null where there is none that can be resumed. */
  conversation(sessionId: string): RunConversation | null
  close(sessionId: string): void
  askPerson(sessionId: string, text: string): void
  /** Those for which the person was asked something and hasn't read it. */
  askingSessionIds(): string[]
  /** Nobody needs to answer for a session any more. */
  withdrawQuestions(sessionId: string): void
}

/**
 * Looks after the sessions that scheduled prompts opened in the background. The person is asked when one of them
 * asks something; one that has nothing more to do is closed; and one that belongs to no run comes to light.
 */
export class BackgroundSweep {
  /** By session, the question that the person was told of last. */
  private readonly asked = new Map<string, string>()

  constructor(
    private readonly store: CronStore,
    private readonly sessions: BackgroundSessions,
    private readonly idleCloseMs = CRON_IDLE_CLOSE_MS,
  ) {}

  /** While a run opens its session, one without a run may be its. */
  sweep(now: number, isOpeningSession: boolean): void {
    this.withdrawAnswered()
    const hidden = new Set(this.sessions.hiddenSessionIds())
    for (const id of this.asked.keys()) if (!hidden.has(id)) this.asked.delete(id)
    if (hidden.size === 0) return
    const owners = this.owners(hidden)
    for (const id of hidden) {
      try {
        const owner = owners.get(id)
        if (owner) this.lookAfter(id, owner, now)
        else if (!isOpeningSession) this.sessions.reveal(id)
      } catch (error) {
        console.error(`[cron] The background session ${id} could not be looked after:`, error)
      }
    }
  }

  /** The person may have answered, here or where the session is listed by now, and a restart ends every question. */
  private withdrawAnswered(): void {
    for (const id of new Set(this.sessions.askingSessionIds())) {
      try {
        if (this.sessions.state(id).kind !== 'question') this.sessions.withdrawQuestions(id)
      } catch (error) {
        console.error(`[cron] What the session ${id} asked could not be looked at:`, error)
      }
    }
  }

  private lookAfter(sessionId: string, { run, jobName }: Owner, now: number): void {
    const state = this.sessions.state(sessionId)
    if (state.kind === 'question') {
      if (this.asked.get(sessionId) === state.question) return
      this.sessions.withdrawQuestions(sessionId)
      const text = `Autocron “${jobName}” is waiting for you: ${state.question}`
      this.sessions.askPerson(sessionId, cutText(text, QUESTION_MAX))
      this.asked.set(sessionId, state.question)
      return
    }
    this.asked.delete(sessionId)
    if (state.kind !== 'idle' || state.since === 0 || now - state.since < this.idleCloseMs) return
    const conversation = this.sessions.conversation(sessionId)
    if (!conversation) {
      this.sessions.reveal(sessionId)
      return
    }
    // Nothing is closed that could not be found again.
    this.store.updateRun(run.id, run => Object.assign(run, { closedAt: now, conversation }))
    this.sessions.close(sessionId)
  }

  /** The newest run of each session, if its job still opens sessions. */
  private owners(hidden: ReadonlySet<string>): Map<string, Owner> {
    const jobs = new Map(this.store.list().map(job => [job.id, job]))
    const owners = new Map<string, Owner>()
    for (const run of this.store.runs()) {
      const { sessionId = '', status, closedAt } = run
      const job = jobs.get(run.cronId)
      if (!hidden.has(sessionId) || owners.has(sessionId) || status !== 'started') continue
      if (closedAt === undefined && job?.mode === 'new') owners.set(sessionId, { run, jobName: job.name })
    }
    return owners
  }
}

interface Owner {
  run: AutocronRun
  jobName: string
}
