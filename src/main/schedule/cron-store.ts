import { randomUUID } from 'node:crypto'
import type { AutocronInput, AutocronJob, AutocronRun } from '../../shared/schedule/jobs'
import type { RecordStore } from '../records/store'
import { type CronPlaces, checkCronInput } from './cron-input'

const CRONS_MAX = 100
const CRON_RUNS_MAX = 500

type Stored = { ok: true; job: AutocronJob } | { ok: false; message: string }

const sameName = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase()

/** The scheduled prompts, what came of their runs, and up to when each schedule was looked at. */
export class CronStore {
  constructor(
    private readonly store: RecordStore,
    private readonly homeFolder: string,
    /** Called after a change of jobs or runs. */
    private readonly changed: () => void = () => {},
  ) {}

  list(): AutocronJob[] {
    return this.store.get('autocrons') ?? []
  }

  /** Finds a job by its id, or by a name that no other job has. */
  get(ref: string): AutocronJob | undefined {
    const jobs = this.list()
    const named = jobs.filter(({ name }) => sameName(name, ref))
    return jobs.find(({ id }) => id === ref) ?? (named.length === 1 ? named[0] : undefined)
  }

  create(input: AutocronInput, createdBy: string, now: number): Stored {
    const jobs = this.list()
    if (jobs.length >= CRONS_MAX) return { ok: false, message: `at most ${CRONS_MAX} jobs` }
    const checked = checkCronInput(input, this.places())
    if (!checked.ok) return checked
    const { name } = checked.fields
    if (jobs.some(job => sameName(job.name, name))) return nameTaken(name)
    const job = { id: randomUUID(), ...checked.fields, createdAt: now, updatedAt: now, createdBy }
    this.store.change({
      autocrons: [...jobs, job],
      autocronCheckedAt: { ...this.checkedTimes(), [job.id]: now },
    })
    this.changed()
    return { ok: true, job }
  }

  update(id: string, input: AutocronInput, now: number): Stored {
    const jobs = this.list()
    const stored = jobs.find(job => job.id === id)
    if (!stored) return { ok: false, message: 'no such job' }
    const checked = checkCronInput(input, this.places(), stored)
    if (!checked.ok) return checked
    const { name, enabled, schedule } = checked.fields
    const isRenamed = !sameName(name, stored.name)
    if (isRenamed && jobs.some(job => job !== stored && sameName(job.name, name))) return nameTaken(name)

    // Of the other mode, and of a choice that was cleared, nothing stays.
    const { agent: _, template: __, cwd: ___, loopProjectId: ____, ...rest } = stored
    const job = { ...rest, ...checked.fields, updatedAt: now }
    // What was due before the change is neither run nor missed.
    const beginsAnew = (enabled && !stored.enabled) || schedule !== stored.schedule
    this.store.change({
      autocrons: jobs.map(one => (one === stored ? job : one)),
      ...(beginsAnew && { autocronCheckedAt: { ...this.checkedTimes(), [id]: now } }),
    })
    this.changed()
    return { ok: true, job }
  }

  /** Removes a job with everything that is kept of it; false when there is none. */
  remove(id: string): boolean {
    const jobs = this.list()
    if (!jobs.some(job => job.id === id)) return false
    const { [id]: _, ...autocronCheckedAt } = this.checkedTimes()
    this.store.change({
      autocrons: jobs.filter(job => job.id !== id),
      autocronRuns: this.runs().filter(({ cronId }) => cronId !== id),
      autocronCheckedAt,
    })
    this.changed()
    return true
  }

  /** The runs of one job or of all, the newest first. */
  runs(jobId?: string): AutocronRun[] {
    const runs = this.store.get('autocronRuns') ?? []
    return jobId === undefined ? runs : runs.filter(({ cronId }) => cronId === jobId)
  }

  /** Keeps a run, unless its job was removed meanwhile. */
  addRun(fields: Omit<AutocronRun, 'id'>): AutocronRun {
    const run = { id: randomUUID(), ...fields }
    if (this.list().some(({ id }) => id === run.cronId)) this.writeRuns(this.withRuns([run]))
    return run
  }

  /** Changes a run in place; undefined when it is gone. */
  updateRun(id: string, change: (run: AutocronRun) => void): AutocronRun | undefined {
    const runs = this.runs()
    const run = runs.find(run => run.id === id)
    if (!run) return undefined
    change(run)
    this.writeRuns(runs)
    return run
  }

  /** By job: up to when its due times have been handled. A job that isn't there was never looked at. */
  checkedTimes(): Record<string, number> {
    return this.store.get('autocronCheckedAt') ?? {}
  }

  /**
   * Keeps up to when schedules were looked at, with the runs that this brings: in one writing, so that whatever ends
   * Orvane, no prompt runs twice and none is lost without a trace.
   */
  noteLook(jobIds: readonly string[], time: number, runs: readonly AutocronRun[]): void {
    if (jobIds.length === 0) return
    const times = Object.fromEntries(jobIds.map(id => [id, time]))
    this.store.change({
      autocronCheckedAt: { ...this.checkedTimes(), ...times },
      ...(runs.length > 0 && { autocronRuns: this.withRuns(runs) }),
    })
    if (runs.length > 0) this.changed()
  }

  private withRuns(runs: readonly AutocronRun[]): AutocronRun[] {
    return [...runs, ...this.runs()].slice(0, CRON_RUNS_MAX)
  }

  private places(): CronPlaces {
    return { homeFolder: this.homeFolder, templates: this.store.get('customTemplates') ?? [] }
  }

  private writeRuns(runs: AutocronRun[]): void {
    this.store.set('autocronRuns', runs)
    this.changed()
  }
}

function nameTaken(name: string): { ok: false; message: string } {
  return { ok: false, message: `a job named “${name}” already exists` }
}
