import type { AutocronInput, AutocronJob } from '../../../../shared/schedule/jobs'
import type { LoopProject } from '../../../../shared/schedule/loops'
import {
  DEFAULT_MISSED,
  type MissedRunSetting,
  WITHIN_MINUTES_MAX,
} from '../../../../shared/schedule/missed-runs'
import { hoursOf } from './words'

/** What the fields of a job's form hold. */
export interface JobDraft {
  name: string
  mode: AutocronJob['mode']
  /** What a new session is started by. */
  startsBy: 'command' | 'template'
  agent: string
  template: string
  cwd: string
  loopProjectId: string
  prompt: string
  schedule: string
  policy: MissedRunSetting['policy']
  withinHours: string
}

export function draftOf(job: AutocronJob | null, projects: readonly LoopProject[]): JobDraft {
  const { policy, withinMinutes } = job?.missed ?? DEFAULT_MISSED
  return {
    name: job?.name ?? '',
    mode: job?.mode ?? 'new',
    startsBy: job?.template ? 'template' : 'command',
    agent: job?.agent ?? 'claude',
    template: job?.template ?? '',
    cwd: job?.cwd ?? '',
    loopProjectId: job?.loopProjectId ?? projects[0]?.id ?? '',
    prompt: job?.prompt ?? '',
    schedule: job?.schedule ?? '0 8 * * *',
    policy,
    withinHours: String(hoursOf(policy === 'once' ? withinMinutes : DEFAULT_MISSED.withinMinutes)),
  }
}

/** The fields as they were left; none when that isn't known. */
export function keptFields(value: unknown): Partial<JobDraft> {
  const fields = Object.entries(value ?? {})
  return fields.every(([, field]) => typeof field === 'string') ? Object.fromEntries(fields) : {}
}

type Checked = { ok: true; input: AutocronInput } | { ok: false; message: string }

/** What is sent to save a draft, or why it can't be. Everything else is checked where it is stored. */
export function inputOf(
  draft: JobDraft,
  stored: AutocronJob | null,
  projects: readonly LoopProject[],
): Checked {
  const { name, mode, schedule, prompt, policy, loopProjectId } = draft
  const withinMinutes =
    policy === 'once'
      ? minutesOf(draft.withinHours)
      : (stored?.missed.withinMinutes ?? DEFAULT_MISSED.withinMinutes)
  if (withinMinutes === null) return { ok: false, message: '“If within” must be between 1 and 168 hours.' }
  const shared = { name, mode, schedule, prompt, missed: { policy, withinMinutes } }
  if (mode === 'attach') {
    if (projects.some(({ id }) => id === loopProjectId)) {
      return { ok: true, input: { ...shared, loopProjectId } }
    }
    return { ok: false, message: 'Choose the loop that the prompt is typed into.' }
  }
  // An empty one clears what was stored.
  const { agent, template, cwd } = draft
  const start = draft.startsBy === 'template' ? { template, agent: '' } : { agent, template: '' }
  return { ok: true, input: { ...shared, cwd, ...start } }
}

/** What of it changes a stored job. What agents have changed meanwhile isn't said again. */
export function changesTo(
  stored: AutocronJob,
  input: AutocronInput,
  projects: readonly LoopProject[],
): AutocronInput {
  const unchanged = inputOf(draftOf(stored, projects), stored, projects)
  if (!unchanged.ok) return input
  const known: Record<string, unknown> = unchanged.input
  const isNew = ([field, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(known[field])
  return Object.fromEntries(Object.entries(input).filter(isNew))
}

function minutesOf(hours: string): number | null {
  const minutes = hours.trim() === '' ? Number.NaN : Math.round(Number(hours) * 60)
  return minutes >= 1 && minutes <= WITHIN_MINUTES_MAX ? minutes : null
}
