/*
 * Checks how cron expressions are parsed, when they are next due across clock changes, and what
 * planTick makes of runs that were missed. The schedule helper parses an expression, and due
 * follows it through several runs by calling nextRun again and again. Schedules go by the local
 * time zone, so each test starts in UTC and some switch to another zone before they compute
 * anything.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextRun, parseCron } from './cron'
import { type MissedRunSetting, planTick } from './missed-runs'

/**
 * Node applies a change of TZ to dates from then on, so a test can change zones while it runs.
 */
const setZone = (name: string) => vi.stubEnv('TZ', name)
beforeEach(() => setZone('UTC'))
afterEach(() => vi.unstubAllEnvs())

function schedule(expression: string) {
  const parsed = parseCron(expression)
  // An expression that is refused by mistake fails its test with the parser's own message.
  if (!parsed.ok) throw new Error(parsed.message)
  return parsed.schedule
}

/** The next times at which a schedule is due, in UTC and without what they have in common. */
function due(expression: string, after: string, count: number): string[] {
  const times = []
  // Each time found is the start of the next search. That moves on because nextRun looks only at
  // minutes after the one it is given.
  let time = Date.parse(after)
  for (let i = 0; i < count; i++) {
    // A null would turn into a date in 1970 and so fail the comparison.
    time = nextRun(schedule(expression), time)!
    times.push(new Date(time).toISOString().slice(0, 16))
  }
  return times
}

test.each([
  ['*/15 * * * *', [0, 15, 30, 45]],
  ['5/20 * * * *', [5, 25, 45]],
  ['10-50/20,08 * * * *', [8, 10, 30, 50]],
])('minutes of %s', (expression, minutes) => {
  // The set keeps the order of the list, here 10, 30, 50, 8, and sorting without a comparison
  // would go by text and put 10 before 8.
  expect([...schedule(expression).minutes].sort((a, b) => a - b)).toEqual(minutes)
})

// With a step but no end, a range runs to the field's maximum: 1/2 gives 1, 3, 5 and 7, and 7 is
// folded to 0. A star stops at 6, so Sunday isn't counted twice.
test.each([
  ['0 0 * * 7', [0]],
  ['0 0 * * 5-7', [0, 5, 6]],
  ['0 0 * * 1/2', [0, 1, 3, 5]],
  ['0 0 * * */2', [0, 2, 4, 6]],
  [' @Weekly ', [0]],
])('weekdays of %s', (expression, days) => {
  expect([...schedule(expression).daysOfWeek].sort()).toEqual(days)
})

// The last case is well formed and fails only because the search through five years finds no
// February 30.
test.each([
  ['', 'schedule needs five fields: minute hour day-of-month month day-of-week'],
  ['@yearly', 'schedule needs five fields: minute hour day-of-month month day-of-week'],
  ['0 0 * * MON', 'bad day of week: "MON"'],
  ['1,,2 * * * *', 'bad minute: ""'],
  ['1/2/3 * * * *', 'bad minute: "1/2/3"'],
  ['0 -1 * * *', 'bad hour: "-1"'],
  ['*/0 * * * *', 'bad step in minute: "*/0"'],
  ['0 1/x * * *', 'bad step in hour: "1/x"'],
  ['60 * * * *', 'minute must be 0-59: "60"'],
  ['0 0 5-1 * *', 'day of month must be 1-31: "5-1"'],
  ['0 0 * 0 *', 'month must be 1-12: "0"'],
  ['0 0 * * 8', 'day of week must be 0-6: "8"'],
  ['0 0 30 2 *', 'schedule never matches a real date'],
])('%j is refused', (expression, message) => {
  expect(parseCron(expression)).toEqual({ ok: false, message })
})

// May 8, 2026 is a Friday, so the weekday schedule goes on to Monday the 11th. The leap day needs
// a search that reaches over years.
test.each([
  // A due time itself is over, and the moment before it is not.
  ['0 8 * * *', '2026-05-05T08:00:00.000Z', ['2026-05-06T08:00', '2026-05-07T08:00']],
  ['0 8 * * *', '2026-05-05T07:59:59.999Z', ['2026-05-05T08:00']],
  ['0 8 * * 1-5', '2026-05-08T09:00Z', ['2026-05-11T08:00']],
  ['0 0 31 * *', '2026-01-31T00:00Z', ['2026-03-31T00:00', '2026-05-31T00:00']],
  ['0 0 29 2 *', '2026-01-01T00:00Z', ['2028-02-29T00:00']],
  // Either day field is enough when both are set, and one with a step counts as set.
  ['0 9 13 * 5', '2026-05-05T00:00Z', ['2026-05-08T09:00', '2026-05-13T09:00', '2026-05-15T09:00']],
  ['0 0 */1 * 1', '2026-05-05T00:00Z', ['2026-05-06T00:00', '2026-05-07T00:00']],
  ['0 0 * * 1', '2026-05-05T00:00Z', ['2026-05-11T00:00']],
])('%s after %s', (expression, after, times) => {
  expect(due(expression, after, times.length)).toEqual(times)
})

// Expected times are in UTC. In Berlin, 2:30 on March 28 is 01:30; on the 29th it doesn't exist;
// on the 30th, in summer time, it is 00:30.
test.each([
  // Clocks go from 2:00 to 3:00, and later from 3:00 to 2:00.
  ['Europe/Berlin', '30 2 * * *', '2026-03-27T12:00Z', ['2026-03-28T01:30', '2026-03-30T00:30']],
  ['Europe/Berlin', '0 8 * * *', '2026-03-28T00:00Z', ['2026-03-28T07:00', '2026-03-29T06:00']],
  ['Europe/Berlin', '30 2 * * *', '2026-10-24T12:00Z', ['2026-10-25T00:30', '2026-10-25T01:30']],
  ['America/New_York', '15 */2 * * *', '2026-03-08T05:00Z', ['2026-03-08T05:15', '2026-03-08T08:15']],
  ['America/New_York', '0 1 * * *', '2026-11-01T00:00Z', ['2026-11-01T05:00', '2026-11-01T06:00']],
  // They skip midnight, or show the hour before it twice.
  ['America/Santiago', '0 0 * * *', '2026-09-05T12:00Z', ['2026-09-07T03:00']],
  ['America/Santiago', '30 23 * * 6', '2026-04-04T12:00Z', ['2026-04-05T02:30', '2026-04-05T03:30']],
  // They change by half an hour.
  ['Australia/Lord_Howe', '15 2 * * *', '2026-10-02T12:00Z', ['2026-10-02T15:45', '2026-10-04T15:15']],
  ['Asia/Kathmandu', '0 * * * *', '2026-05-05T00:00Z', ['2026-05-05T00:15', '2026-05-05T01:15']],
])('in %s, %s', (name, expression, after, times) => {
  setZone(name)
  expect(due(expression, after, times.length)).toEqual(times)
})

const once = (withinMinutes: number): MissedRunSetting => ({ policy: 'once', withinMinutes })

// At 11:10 the runs of 9, 10 and 11 are due: the latest is the planned one and the other two are
// missed. It is ten minutes late, so a limit of 10 still catches up and 9 has expired. A run two
// minutes late still counts as scheduled.
test.each<[now: string, MissedRunSetting, unknown]>([
  ['08:59', once(360), null],
  ['09:00:30', { policy: 'skip', withinMinutes: 1 }, { type: 'run', reason: 'scheduled', missedCount: 0 }],
  ['09:02', once(1), { type: 'run', reason: 'scheduled', missedCount: 0 }],
  ['11:10', once(10), { type: 'run', reason: 'caught-up', missedCount: 2 }],
  ['11:10', once(9), { type: 'missed', why: 'expired', missedCount: 2 }],
  ['11:10', { policy: 'skip', withinMinutes: 360 }, { type: 'missed', why: 'skip', missedCount: 2 }],
  ['11:02:01', { policy: 'notify', withinMinutes: 360 }, { type: 'missed', why: 'notify', missedCount: 2 }],
])('an hourly schedule that was last looked at past eight, at %s with %j', (now, missed, action) => {
  const at = (time: string) => Date.parse(`2026-05-05T${time}Z`)
  // The latest full hour that is due by then. Comparing as text works because the hours have two
  // digits; at 08:59 nothing is expected, so the value goes unused.
  const plannedAt = at(now < '11' ? '09:00' : '11:00')
  const expected = action && { ...(action as object), plannedAt }
  expect(planTick(schedule('@hourly'), at('08:00:10'), at(now), missed)).toEqual(expected)
})

test('of a schedule that was last looked at decades ago, the runs of a month count as missed', () => {
  const now = Date.parse('2026-05-05T08:30Z')
  // 31 days hold 744 hourly runs, and the latest is the planned one, which leaves 743.
  expect(planTick(schedule('@hourly'), 0, now, once(60))).toMatchObject({ missedCount: 31 * 24 - 1 })
})
