import { randomUUID } from 'node:crypto'
import { nextRun, parseCron } from '../../shared/schedule/cron'
import {
  type AutocronInput,
  type AutocronJob,
  type AutocronJobView,
  type AutocronRun,
  type AutocronState,
  CRON_MADE_IN_WINDOW,
  type RunConversation,
} from '../../shared/schedule/jobs'
import type { LoopProject } from '../../shared/schedule/loops'
import { planTick, type TickAction } from '../../shared/schedule/missed-runs'
import { type BackgroundSessions, BackgroundSweep } from './background-sweep'
import { API_OFF_NOTE, CronRuns, type CronRunsDependencies, LOOP_REMOVED_NOTE } from './cron-runs'
import type { CronStore } from './cron-store'
import { readSystemZone } from './system-zone'

const CRON_TICK_MS = 30_000
const RUNS_SHOWN = 100

export interface CronServiceDeps extends Omit<CronRunsDependencies, 'reveal' | 'now'> {
  background: BackgroundSessions & {
    /** Opens a session that goes on with the conversation, in front of the person; answers its id. */
    resume(conversation: RunConversation): Promise<string>
  }
  timing?: { tickMs?: number; idleCloseMs?: number }
  /** The control API is turned on. */
  apiOn(): boolean
  /** Brings a session or a loop's terminal to the front; false when it is gone. */
  focusSession(sessionId: string, terminal?: { command?: string }): Promise<boolean>
  now?: () => number
}

interface DueRun {
  job: AutocronJob
  run: AutocronRun
}

type Edited = { ok: true; cron: AutocronJobView } | { ok: false; message: string }

/** Runs prompts at their times, each in a session that stays in the background until somebody needs it. */
export class CronService {
  private readonly store: CronStore
  private readonly now: () => number
  private readonly runner: CronRuns
  private readonly sweep: BackgroundSweep
  private timer: NodeJS.Timeout | undefined
  /** By run, while its conversation is brought back. */
  private readonly resuming = new Map<string, Promise<void>>()

  constructor(private readonly deps: CronServiceDeps) {
    const { store, background, timing, now = Date.now } = deps
    this.store = store
    this.now = now
    const reveal = (id: string) => background.reveal(id)
    this.runner = new CronRuns({ ...deps, reveal, now })
    this.sweep = new BackgroundSweep(store, background, this.runner.fail, timing?.idleCloseMs)
  }

  start(): void {
    if (this.timer) return
    this.failUnfinished()
    this.sweep.tellOfUnfinished()
    this.timer = setInterval(() => this.tick(), this.deps.timing?.tickMs ?? CRON_TICK_MS)
    void this.tick()
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  /** To be called before the terminals end with Orvane: the last look may be half a minute old. */
  noteBackground(): void {
    this.sweep.sweep(this.now(), true)
  }

  /** Whether their prompts were sent, nobody can tell any more, so they aren't started again. */
  private failUnfinished(): void {
    for (const run of this.store.runs().filter(({ status }) => status === 'starting')) {
      const job = this.store.get(run.cronId)
      // The control API may have begun one already.
      if (job && !this.runner.isStarting(job.id))
        this.runner.fail(job, run, 'Orvane ended while it was starting')
    }
  }

  /** Looks for prompts that are due. Settles when those have started, which keeps no later look waiting. */
  async tick(): Promise<void> {
    try {
      await Promise.all(this.look().map(({ job, run }) => this.startDue(job, run)))
    } catch (error) {
      console.error('[cron] A look for due prompts failed:', error)
    }
  }

  /** Keeps what is due now, and answers what of it is to start. */
  private look(): DueRun[] {
    readSystemZone()
    const now = this.now()
    this.sweep.sweep(now, this.runner.isOpeningSession)
    const checkedAt = this.store.checkedTimes()
    const runs = this.store.runs().filter(({ trigger }) => trigger !== 'manual')
    const checked: string[] = []
    const due: DueRun[] = []
    for (const job of this.store.list()) {
      const parsed = parseCron(job.schedule)
      // One that is still starting is looked at afterwards.
      if (!job.enabled || !parsed.ok || this.runner.isStarting(job.id)) continue
      checked.push(job.id)
      // What comes due while the API is off is dropped.
      if (this.waitsForApi(job)) continue
      const action = planTick(parsed.schedule, checkedAt[job.id] ?? job.createdAt, now, job.missed)
      // A clock that was set back shows the same time again.
      const isKept = runs.some(run => run.cronId === job.id && run.plannedAt === action?.plannedAt)
      if (action && !isKept) due.push({ job, run: runOf(job, action, now) })
    }
    this.store.noteLook(
      checked,
      now,
      due.map(({ run }) => run),
    )
    for (const { job, run } of due) if (run.status === 'missed') this.tellOfMissed(job, run)
    return due.filter(({ run }) => run.status === 'starting')
  }

  private async startDue(job: AutocronJob, run: AutocronRun): Promise<void> {
    try {
      await this.runner.start(job, run)
    } catch (error) {
      console.error(`[cron] The run of "${job.name}" could not be kept:`, error)
    }
  }

  private tellOfMissed(job: AutocronJob, { plannedAt, note }: AutocronRun): void {
    if (job.missed.policy === 'skip') return
    this.deps.notify(`Autocron missed: ${job.name}`, `${new Date(plannedAt).toLocaleString()} — ${note}`)
  }

  /** Runs a job now, whatever its schedule says. */
  async runNow(ref: string): Promise<AutocronRun> {
    const job = this.store.get(ref)
    if (!job) throw new Error('no such job')
    const now = this.now()
    const occasion = { cronId: job.id, plannedAt: now, at: now, trigger: 'manual', missedCount: 0 } as const
    const obstacle = this.waitsForApi(job)
      ? API_OFF_NOTE
      : this.runner.isStarting(job.id) && 'the previous run was still starting'
    if (obstacle) return this.store.addRun({ ...occasion, status: 'failed', note: obstacle })
    return this.runner.start(job, this.store.addRun({ ...occasion, status: 'starting' }))
  }

  // Reading and editing: a job goes by its id, or by a name that no other job has

  state(): AutocronState {
    const runs = this.store.runs()
    const { projects } = this.deps.loops()
    const crons = this.store.list().map(job => this.view(job, runs, projects))
    return { crons, runs: runs.slice(0, RUNS_SHOWN) }
  }

  get(ref: string): AutocronJobView | undefined {
    const job = this.store.get(ref)
    return job && this.view(job)
  }

  runs(ref: string): AutocronRun[] {
    return this.store.runs(this.store.get(ref)?.id ?? ref)
  }

  create(input: AutocronInput, createdBy: string): Edited {
    const created = this.store.create(input, createdBy, this.now())
    return created.ok ? { ok: true, cron: this.view(created.job) } : created
  }

  update(ref: string, input: AutocronInput): Edited {
    const updated = this.store.update(this.store.get(ref)?.id ?? ref, input, this.now())
    return updated.ok ? { ok: true, cron: this.view(updated.job) } : updated
  }

  remove(ref: string): boolean {
    return this.store.remove(this.store.get(ref)?.id ?? ref)
  }

  /** Shows a run's session or loop, or a new session with its conversation. False when nothing is left of it. */
  async openSession(sessionId: string, terminal?: { command?: string }): Promise<boolean> {
    if (await this.deps.focusSession(sessionId, terminal)) return true
    const run = this.store.runs().find(run => run.sessionId === sessionId && run.conversation)
    if (!run?.conversation) return false
    let resumed = this.resuming.get(run.id)
    if (!resumed) {
      resumed = this.resume(run.id, run.conversation).finally(() => this.resuming.delete(run.id))
      this.resuming.set(run.id, resumed)
    }
    await resumed
    return true
  }

  private async resume(runId: string, conversation: RunConversation): Promise<void> {
    const sessionId = await this.deps.background.resume(conversation)
    this.store.updateRun(runId, run => {
      run.sessionId = sessionId
      delete run.closedAt
    })
  }

  private view(
    job: AutocronJob,
    runs = this.store.runs(job.id),
    projects: readonly LoopProject[] = this.deps.loops().projects,
  ): AutocronJobView {
    const parsed = parseCron(job.schedule)
    const apiOff = this.waitsForApi(job)
    const isLoopGone = job.mode === 'attach' && !projects.some(({ id }) => id === job.loopProjectId)
    const problem = !parsed.ok
      ? parsed.message
      : apiOff
        ? API_OFF_NOTE
        : isLoopGone
          ? LOOP_REMOVED_NOTE
          : undefined
    return {
      ...job,
      nextRunAt: parsed.ok && job.enabled && !apiOff ? nextRun(parsed.schedule, this.now()) : null,
      lastRun: runs.find(({ cronId }) => cronId === job.id) ?? null,
      ...(problem && { problem }),
      ...(apiOff && { apiOff }),
    }
  }

  /** Agents' jobs run only while the API is on. */
  private waitsForApi({ createdBy }: AutocronJob): boolean {
    return createdBy !== CRON_MADE_IN_WINDOW && !this.deps.apiOn()
  }
}

function runOf(job: AutocronJob, action: TickAction, now: number): AutocronRun {
  const { plannedAt, missedCount } = action
  const run = { id: randomUUID(), cronId: job.id, plannedAt, at: now, missedCount }
  if (action.type === 'run') return { ...run, trigger: action.reason, status: 'starting' }
  const note = {
    skip: 'missed — set to skip',
    notify: 'missed — set to notify only',
    expired: `missed — more than ${job.missed.withinMinutes} min late`,
  }[action.why]
  return { ...run, trigger: 'scheduled', status: 'missed', note }
}
