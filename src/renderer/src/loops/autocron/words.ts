/*
 * Turns jobs and their runs into the short texts of the autocron page. runOutcome gives the one
 * word for a run and runDetail adds the rest, while nextRunWords speaks of the time to come. Times
 * go through formatWhen, so they read alike everywhere here.
 */
import type { AutocronJobView, AutocronRun } from '../../../../shared/schedule/jobs'
import type { MissedRunSetting } from '../../../../shared/schedule/missed-runs'

export const MISSED_LABELS: Readonly<Record<MissedRunSetting['policy'], string>> = {
  once: 'Run once when back',
  skip: 'Skip to the next time',
  notify: 'Do not run — notify me',
}

/**
 * Undefined takes the locale of the runtime; the formatters are made once and shared by all calls.
 */
const TIME = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' })
const DAY = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })
const DAY_OF_YEAR = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' })

/** "Today 08:00", "Mar 7 08:00", "Mar 7, 2028 08:00"; "—" without a time. */
export function formatWhen(at: number | null | undefined, now = Date.now()): string {
  // Zero counts as no time too.
  if (!at) return '—'
  const [date, today] = [new Date(at), new Date(now)]
  // Year and day are compared in local time, so the year appears only when it differs from that of
  // now.
  const day = date.getFullYear() === today.getFullYear() ? DAY : DAY_OF_YEAR
  return `${date.toDateString() === today.toDateString() ? 'Today' : day.format(at)} ${TIME.format(at)}`
}

/** What became of a run, in a word, and whether that needs somebody. */
export function runOutcome(run: AutocronRun | null): {
  word: string
  tone: 'none' | 'ran' | 'missed' | 'failed'
} {
  if (!run) return { word: 'never ran', tone: 'none' }
  if (run.status === 'starting') return { word: 'starting', tone: 'none' }
  // The remaining statuses serve as word and tone at once, so a new status must also be a tone to
  // compile.
  if (run.status !== 'started') return { word: run.status, tone: run.status }
  return { word: run.trigger === 'caught-up' ? 'caught up' : 'ran', tone: 'ran' }
}

/** What there is to say about a run beyond that word. */
export function runDetail({ trigger, at, missedCount, note, closedAt }: AutocronRun): string {
  const parts = [
    trigger === 'manual' && 'manual',
    trigger === 'caught-up' && `late, ran at ${formatWhen(at)}`,
    missedCount > 0 && `${missedCount} earlier folded in`,
    note,
    closedAt && `closed when done, ${formatWhen(closedAt)} — Resume opens the conversation again`,
  ]
  // Drops false, null and empty parts: a manual run with two folded in and no note reads "manual ·
  // 2 earlier folded in".
  return parts.filter(Boolean).join(' · ')
}

export function nextRunWords({ enabled, apiOff, nextRunAt }: AutocronJobView): string {
  if (!enabled) return 'paused'
  return apiOff ? 'waits for the Control API' : formatWhen(nextRunAt)
}

/**
 * Two decimals are enough to get whole minutes back: 100 becomes 1.67, and 1.67 × 60 = 100.2
 * rounds to 100 again.
 */
export const hoursOf = (minutes: number) => Number((minutes / 60).toFixed(2))
