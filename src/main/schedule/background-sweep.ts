import type { AutocronJob, AutocronRun, RunConversation } from '../../shared/schedule/jobs'
import { cutText } from '../../shared/text/clean-line'
import type { CronStore } from './cron-store'

const CRON_IDLE_CLOSE_MS = 10 * 60_000
/** An agent may go on by itself after an error. Tests wait less. */
const FAILED_REST_MS = 60_000
const QUESTION_MAX = 200
const NOT_DONE = 'Orvane ended before it was done — open its session to go on'

/** What goes on in a background session. `since` is the time of its last output, 0 for never. */
export type BackgroundState =
  | { kind: 'gone' }
  | { kind: 'working' }
  | { kind: 'question'; question: string }
  | { kind: 'idle'; since: number }
  /** The agent stopped at an error. */
  | { kind: 'failed'; since: number; error: string }

export interface BackgroundSessions {
  hiddenSessionIds(): string[]
  state(sessionId: string): BackgroundState
  /** The person reads or writes in its chat. */
  isShown(sessionId: string): boolean
  /** Lists a session like any other from now on. */
  reveal(sessionId: string): void
  /** Null where there is none that can be resumed. */
  conversation(sessionId: string): RunConversation | null
  close(sessionId: string): void
  askPerson(sessionId: string, text: string): void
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
  /** The runs that were done before Orvane was started. Their agents look busy while they come back. */
  private readonly doneBefore = new Set<string>()

  constructor(
    private readonly store: CronStore,
    private readonly sessions: BackgroundSessions,
    /** Keeps and tells that a run failed after all, and lists its session. */
    private readonly fail: (job: AutocronJob, run: AutocronRun, note: string) => void,
    private readonly idleCloseMs = CRON_IDLE_CLOSE_MS,
  ) {}

  /** To be called before the first look: whoever wasn't at rest when Orvane ended has not done their work. */
  tellOfUnfinished(): void {
    for (const { job, run } of this.owners(new Set(this.sessions.hiddenSessionIds())).values())
      if (run.restsSince === undefined) this.fail(job, run, NOT_DONE)
      else this.doneBefore.add(run.id)
  }

  /** While a run opens its session, one without a run may be its. */
  sweep(now: number, isOpeningSession: boolean): void {
    this.withdrawAnswered()
    const hidden = new Set(this.sessions.hiddenSessionIds())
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

  /**
   * The person may have answered, here or where the session is listed by now. A question that ended with its terminal, as
   * Orvane did, stays until somebody has read it.
   */
  private withdrawAnswered(): void {
    for (const id of this.asked.keys()) {
      try {
        const { kind } = this.sessions.state(id)
        if (kind === 'question') continue
        if (kind !== 'gone') this.sessions.withdrawQuestions(id)
        this.asked.delete(id)
      } catch (error) {
        console.error(`[cron] What the session ${id} asked could not be looked at:`, error)
      }
    }
  }

  private lookAfter(sessionId: string, { run, job }: Owner, now: number): void {
    const state = this.sessions.state(sessionId)
    this.noteRest(run, state)
    if (state.kind === 'question') {
      if (this.asked.get(sessionId) === state.question) return
      this.sessions.withdrawQuestions(sessionId)
      const text = `Autocron “${job.name}” is waiting for you: ${state.question}`
      this.sessions.askPerson(sessionId, cutText(text, QUESTION_MAX))
      this.asked.set(sessionId, state.question)
      return
    }
    if (!isAtRest(state)) return
    const restedMs = now - state.since
    if (state.kind === 'failed') {
      if (restedMs >= Math.min(FAILED_REST_MS, this.idleCloseMs)) this.fail(job, run, state.error)
      return
    }
    if (restedMs < this.idleCloseMs || this.sessions.isShown(sessionId)) return
    const conversation = this.sessions.conversation(sessionId)
    if (!conversation) {
      this.sessions.reveal(sessionId)
      return
    }
    // Nothing is closed that could not be found again.
    this.store.updateRun(run.id, run => Object.assign(run, { closedAt: now, conversation }))
    this.sessions.close(sessionId)
  }

  private noteRest({ id, restsSince }: AutocronRun, state: BackgroundState): void {
    if (this.doneBefore.has(id) || state.kind === 'gone' || isAtRest(state) === (restsSince !== undefined))
      return
    this.store.updateRun(id, run => {
      if (isAtRest(state)) run.restsSince = state.since
      else delete run.restsSince
    })
  }

  /** The newest run of each session, if its job still opens sessions. */
  private owners(hidden: ReadonlySet<string>): Map<string, Owner> {
    const jobs = new Map(this.store.list().map(job => [job.id, job]))
    const owners = new Map<string, Owner>()
    for (const run of this.store.runs()) {
      const { sessionId = '', status, closedAt } = run
      const job = jobs.get(run.cronId)
      if (!hidden.has(sessionId) || owners.has(sessionId) || status !== 'started') continue
      if (closedAt === undefined && job?.mode === 'new') owners.set(sessionId, { run, job })
    }
    return owners
  }
}

interface Owner {
  run: AutocronRun
  job: AutocronJob
}

function isAtRest(state: BackgroundState): state is Extract<BackgroundState, { since: number }> {
  return 'since' in state && state.since > 0
}
