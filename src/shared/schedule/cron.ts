export const MINUTE_MS = 60_000
const SEARCH_LIMIT_DAYS = 366 * 5

/** When something is due, in the machine's own time zone. */
export interface CronSchedule {
  minutes: ReadonlySet<number>
  hours: ReadonlySet<number>
  daysOfMonth: ReadonlySet<number>
  /** January is 1. */
  months: ReadonlySet<number>
  /** Sunday is 0. */
  daysOfWeek: ReadonlySet<number>
  /** The field was left at "*", which is more than that it holds every day. */
  anyDayOfMonth: boolean
  anyDayOfWeek: boolean
}

const ALIASES: Readonly<Record<string, string>> = {
  '@hourly': '0 * * * *',
  '@daily': '0 0 * * *',
  '@midnight': '0 0 * * *',
  '@weekly': '0 0 * * 0',
  '@monthly': '0 0 1 * *',
}

interface Field {
  name: string
  min: number
  max: number
}

const MINUTE: Field = { name: 'minute', min: 0, max: 59 }
const HOUR: Field = { name: 'hour', min: 0, max: 23 }
const DAY_OF_MONTH: Field = { name: 'day of month', min: 1, max: 31 }
const MONTH: Field = { name: 'month', min: 1, max: 12 }
/** 7 is Sunday as well as 0. */
const DAY_OF_WEEK: Field = { name: 'day of week', min: 0, max: 7 }
const FIELDS = [MINUTE, HOUR, DAY_OF_MONTH, MONTH, DAY_OF_WEEK] as const

class CronError extends Error {}

/** Reads a schedule of five fields, or says in one message what is wrong with it. */
export function parseCron(
  expression: string,
): { ok: true; schedule: CronSchedule } | { ok: false; message: string } {
  try {
    return { ok: true, schedule: readSchedule(expression) }
  } catch (error) {
    if (error instanceof CronError) return { ok: false, message: error.message }
    throw error
  }
}

function readSchedule(expression: string): CronSchedule {
  const text = expression.trim()
  const parts = (ALIASES[text.toLowerCase()] ?? text).split(/\s+/)
  if (parts.length !== FIELDS.length) {
    throw new CronError('schedule needs five fields: minute hour day-of-month month day-of-week')
  }
  const [minutes, hours, daysOfMonth, months, daysOfWeek] = FIELDS.map((field, index) =>
    parseField(parts[index]!, field),
  ) as [Set<number>, Set<number>, Set<number>, Set<number>, Set<number>]
  const schedule = {
    minutes,
    hours,
    daysOfMonth,
    months,
    daysOfWeek,
    anyDayOfMonth: parts[2] === '*',
    anyDayOfWeek: parts[4] === '*',
  }
  if (nextRun(schedule, Date.now()) === null) throw new CronError('schedule never matches a real date')
  return schedule
}

function parseField(text: string, field: Field): Set<number> {
  return new Set(text.split(',').flatMap(item => parseItem(item, field)))
}

function parseItem(item: string, field: Field): number[] {
  const { name, min, max } = field
  const isWeekday = field === DAY_OF_WEEK
  const [range, stepText, ...more] = item.split('/')
  if (!range || more.length > 0) throw new CronError(`bad ${name}: "${item}"`)
  const step = stepText === undefined ? 1 : /^\d+$/.test(stepText) ? Number(stepText) : 0
  if (step < 1) throw new CronError(`bad step in ${name}: "${item}"`)

  if (range === '*') return steps(min, isWeekday ? 6 : max, step)
  const [, startText, endText] = /^(\d+)(?:-(\d+))?$/.exec(range) ?? []
  if (startText === undefined) throw new CronError(`bad ${name}: "${item}"`)
  const start = Number(startText)
  const end = endText === undefined ? (stepText === undefined ? start : max) : Number(endText)
  if (start < min || end > max || start > end) {
    throw new CronError(`${name} must be ${min}-${isWeekday ? 6 : max}: "${item}"`)
  }
  return steps(start, end, step).map(value => (isWeekday ? value % 7 : value))
}

function steps(start: number, end: number, step: number): number[] {
  const values = []
  for (let value = start; value <= end; value += step) values.push(value)
  return values
}

/**
 * The first minute after a time at which the schedule is due; null when none comes in five years. A time that the clocks
 * skip is not due on that day, and one that they show twice is due twice.
 */
export function nextRun(schedule: CronSchedule, after: number): number | null {
  const limit = after + SEARCH_LIMIT_DAYS * 24 * 60 * MINUTE_MS
  let time = (Math.floor(after / MINUTE_MS) + 1) * MINUTE_MS
  while (time <= limit) {
    const date = new Date(time)
    const minute = date.getMinutes()
    if (!schedule.months.has(date.getMonth() + 1)) {
      time = later(time, new Date(date.getFullYear(), date.getMonth() + 1, 1))
    } else if (!dayMatches(schedule, date)) {
      time = later(time, new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1))
    } else if (!schedule.hours.has(date.getHours())) {
      time += (60 - minute) * MINUTE_MS
    } else if (!schedule.minutes.has(minute)) {
      time += MINUTE_MS
    } else {
      return time
    }
  }
  return null
}

/** Where the clocks skip midnight, the start of a day may be no later than the time itself. */
function later(time: number, start: Date): number {
  return start.getTime() > time ? start.getTime() : time + MINUTE_MS
}

/** With both fields set, either is enough. */
function dayMatches(schedule: CronSchedule, date: Date): boolean {
  const { anyDayOfMonth, anyDayOfWeek } = schedule
  const isDayOfMonth = schedule.daysOfMonth.has(date.getDate())
  const isDayOfWeek = schedule.daysOfWeek.has(date.getDay())
  if (anyDayOfMonth) return anyDayOfWeek || isDayOfWeek
  return isDayOfMonth || (!anyDayOfWeek && isDayOfWeek)
}
