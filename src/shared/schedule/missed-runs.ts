import { type CronSchedule, MINUTE_MS, nextRun } from './cron'

/** A run that starts at most this late is on time. */
const ON_TIME_GRACE_MS = 2 * MINUTE_MS
/** Runs that were due earlier are not counted: a stored time may be decades old, and they are counted one by one. */
const LONGEST_LOOK_BACK_MS = 31 * 24 * 60 * MINUTE_MS

/** What becomes of a run that was due while Orvane or the computer was off: it is made up for, dropped or reported. */
export const MISSED_POLICIES = ['once', 'skip', 'notify'] as const
export const WITHIN_MINUTES_MAX = 7 * 24 * 60

export interface MissedRunSetting {
  policy: (typeof MISSED_POLICIES)[number]
  /** With "once": a run that is later than this is not made up for. */
  withinMinutes: number
}

export const DEFAULT_MISSED: Readonly<MissedRunSetting> = { policy: 'once', withinMinutes: 360 }

/** Of several runs that were due, only the last one counts; `missedCount` says how many came before it. */
export type TickAction = { plannedAt: number; missedCount: number } & (
  | { type: 'run'; reason: 'scheduled' | 'caught-up' }
  | { type: 'missed'; why: 'skip' | 'notify' | 'expired' }
)

/** What is to be done for a schedule that was last looked at some time ago; null when nothing was due since. */
export function planTick(
  schedule: CronSchedule,
  lastCheckedAt: number,
  now: number,
  { policy, withinMinutes }: MissedRunSetting,
): TickAction | null {
  const { last, total } = runsBetween(schedule, Math.max(lastCheckedAt, now - LONGEST_LOOK_BACK_MS), now)
  if (last === null) return null
  const due = { plannedAt: last, missedCount: total - 1 }
  const late = now - last
  if (late <= ON_TIME_GRACE_MS) return { type: 'run', reason: 'scheduled', ...due }
  if (policy !== 'once') return { type: 'missed', why: policy, ...due }
  if (late <= withinMinutes * MINUTE_MS) return { type: 'run', reason: 'caught-up', ...due }
  return { type: 'missed', why: 'expired', ...due }
}

function runsBetween(
  schedule: CronSchedule,
  from: number,
  to: number,
): { last: number | null; total: number } {
  let last: number | null = null
  let total = 0
  for (let time = nextRun(schedule, from); time !== null && time <= to; time = nextRun(schedule, time)) {
    last = time
    total++
  }
  return { last, total }
}
