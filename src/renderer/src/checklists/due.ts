import { DUE_PATTERN, localDateKey } from '../../../shared/organisation/checklists'

/** So many days ahead, the weekday names the day. */
const WEEKDAY_WINDOW_DAYS = 6
const MS_PER_DAY = 24 * 60 * 60 * 1000

export interface DueWords {
  label: string
  tone: 'overdue' | 'today' | 'soon' | 'later'
}

/** Says how far away a day is. Both are written as "2026-03-07". */
export function describeDue(due: string, todayKey = localDateKey(new Date())): DueWords {
  const days = Math.round((Date.parse(due) - Date.parse(todayKey)) / MS_PER_DAY)
  if (days < 0) return { label: `${-days}d overdue`, tone: 'overdue' }
  if (days === 0) return { label: 'Today', tone: 'today' }
  if (days === 1) return { label: 'Tomorrow', tone: 'soon' }
  if (days <= WEEKDAY_WINDOW_DAYS) return { label: format(due, { weekday: 'short' }), tone: 'soon' }
  const year = due.slice(0, 4) === todayKey.slice(0, 4) ? undefined : 'numeric'
  return { label: format(due, { month: 'short', day: 'numeric', year }), tone: 'later' }
}

/** Such a key names the day in every time zone, as long as nobody changes that. */
const format = (due: string, parts: Intl.DateTimeFormatOptions) =>
  new Date(due).toLocaleDateString('en-US', { ...parts, timeZone: 'UTC' })

/** While a year is being typed, a date field reports years such as 0002. */
export const isSettledDue = (value: string): boolean =>
  value === '' || Number(DUE_PATTERN.exec(value)?.[1] ?? 0) >= 1000
