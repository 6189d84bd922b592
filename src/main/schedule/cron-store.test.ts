/*
 * Checks how scheduled jobs are accepted, edited and removed, and how their runs are kept, against
 * a real record store in a temporary folder made anew for each test. Times are passed in as plain
 * numbers, so stamps such as 1000 and 2000 can be compared exactly without a fake clock. Templates
 * and a full run history are written straight into the records, and everything else goes through
 * the job store's own methods. A refusal comes back as a value, whose message is mostly compared
 * word for word.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { AutocronInput, AutocronRun } from '../../shared/schedule/jobs'
import { openStore, type RecordStore } from '../records/store'
import { CronStore } from './cron-store'

const INPUT = {
  name: 'Plan',
  schedule: '0 8 * * *',
  agent: 'claude',
  cwd: '/project',
  prompt: 'Plan the day',
}

let records: RecordStore
let store: CronStore

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-crons-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  records = openStore(join(folder, 'config.json'), folder)
  records.set('customTemplates', [{ id: 'review', name: 'Review', command: 'claude' }])
  store = new CronStore(records, '/home/ada')
})

/**
 * Throws on a refusal, so that a setup that no longer passes the checks fails here and not in a
 * later comparison.
 */
function create(input: AutocronInput = {}, now = 1000) {
  const created = store.create({ ...INPUT, ...input }, 'app', now)
  if (!created.ok) throw new Error(created.message)
  return created.job
}

test('a job is stored with what was left out, and without what nobody typed on purpose', () => {
  const job = create({
    name: ' Plan ',
    schedule: ' 0  8 * *\t* ',
    prompt: ' One\ntwo ',
    template: '',
    loopProjectId: 'x',
  })
  // The cron fields end up one space apart, while the line break inside the prompt stays. The
  // empty template counts as not given, and loopProjectId goes because the job falls back to mode
  // "new".
  expect(job).toEqual({
    id: job.id,
    name: 'Plan',
    enabled: true,
    schedule: '0 8 * * *',
    mode: 'new',
    agent: 'claude',
    cwd: '/project',
    prompt: 'One\ntwo',
    missed: { policy: 'once', withinMinutes: 360 },
    createdAt: 1000,
    updatedAt: 1000,
    createdBy: 'app',
  })
  expect(store.list()).toEqual([job])
})

test.each<[AutocronInput, string]>([
  [{ name: ' ' }, 'name is required'],
  [{ name: 'x'.repeat(81) }, 'name is limited to 80 characters'],
  [{ name: ' PLAN' }, 'a job named “PLAN” already exists'],
  [{ prompt: 5 }, 'prompt must be a string'],
  [{ schedule: undefined }, 'schedule is required (five-field cron, e.g. "0 8 * * *")'],
  [{ schedule: '0 25 * * *' }, 'schedule: hour must be 0-23: "25"'],
  [{ mode: null }, 'mode must be "new" or "attach"'],
  [{ enabled: 'yes' }, 'enabled must be true or false'],
  [{ missed: 'once' }, 'missed must be { policy, withinMinutes }'],
  [{ missed: { policy: 'never' } }, 'missed.policy must be one of once, skip, notify'],
  [{ missed: { withinMinutes: 2.5 } }, 'missed.withinMinutes must be a whole number 1-10080'],
  [{ missed: { policy: 'skip', withinMinutes: 0 } }, 'missed.withinMinutes must be a whole number 1-10080'],
  [{ agent: null }, 'a "new" job needs agent (e.g. "claude") or template'],
  [{ template: 'Review' }, 'pass either agent or template, not both'],
  [{ agent: '', template: 'Gone' }, 'No template named "Gone". Available: Review.'],
  [{ cwd: 'project' }, 'the folder must be an absolute path or begin with "~/": "project"'],
  [{ cwd: '~bob/project' }, 'the folder must be an absolute path or begin with "~/": "~bob/project"'],
  [{ cwd: '' }, 'a "new" job needs cwd (the folder to open the session in)'],
  [{ mode: 'attach' }, 'an "attach" job needs loopProjectId (a project in the Loop Dashboard)'],
])('%j is refused', (input, message) => {
  // Has to exist first: “ PLAN” collides with it, as names are compared trimmed and in lower case.
  const job = create()
  // The case is spread last, so a key that is undefined or null replaces the valid value too.
  expect(store.create({ ...INPUT, name: 'Other', ...input }, 'app', 0)).toEqual({ ok: false, message })
  expect(store.list()).toEqual([job])
})

test('the home folder may be written short, and a template that is gone hinders no other change', () => {
  expect(create({ cwd: '~/project' }).cwd).toBe('/home/ada/project')
  const { id } = create({ name: 'Other', cwd: '~', agent: '', template: 'review' })
  expect(store.get(id)?.cwd).toBe('/home/ada')
  // The update changes neither agent nor template, so the stored template must not be looked up
  // again as if it were new.
  records.set('customTemplates', [])
  expect(store.update(id, { enabled: false }, 0)).toMatchObject({ ok: true, job: { enabled: false } })
})

test('an edit changes what it names, and leaves nothing of the other mode behind', () => {
  const { id } = create()
  create({ name: 'Other' })
  const edit = (input: AutocronInput) => store.update(id, input, 2000)
  const kept = { id, createdAt: 1000, updatedAt: 2000, createdBy: 'app', prompt: 'Plan the day' }
  // “PLAN” and “Plan” are the same name to the store, so the check for taken names is skipped. The
  // blank prompt leaves the stored one.
  expect(edit({ name: 'PLAN', prompt: ' ' })).toMatchObject({ job: { ...kept, name: 'PLAN' } })
  expect(edit({ name: 'other' })).toEqual({ ok: false, message: 'a job named “other” already exists' })
  expect(edit({ agent: '', template: 'Review' })).toMatchObject({ job: { template: 'Review' } })
  // Asks for the key itself, because toEqual would let an agent that is undefined pass.
  expect(store.get(id)).not.toHaveProperty('agent')
  edit({ mode: 'attach', loopProjectId: 'loop' })
  expect(store.get(id)).toEqual({
    ...kept,
    name: 'PLAN',
    enabled: true,
    schedule: '0 8 * * *',
    mode: 'attach',
    loopProjectId: 'loop',
    missed: { policy: 'once', withinMinutes: 360 },
  })
  // The change to "attach" dropped cwd, so going back needs a folder again and an agent alone is
  // not enough.
  expect(edit({ mode: 'new', agent: 'codex' })).toMatchObject({ ok: false })
  expect(store.update('gone', {}, 0)).toEqual({ ok: false, message: 'no such job' })
})

test('what was due before a job was turned on or got its schedule is over', () => {
  const { id } = create()
  const checkedAfter = (input: AutocronInput, now: number) => {
    store.update(id, input, now)
    return store.checkedTimes()[id]
  }
  expect(store.checkedTimes()[id]).toBe(1000)
  // The extra space is gone before schedules are compared, so this is no new schedule and 1000
  // stays.
  expect(checkedAfter({ prompt: 'Other', schedule: '0  8 * * *' }, 2000)).toBe(1000)
  expect(checkedAfter({ schedule: '0 9 * * *' }, 3000)).toBe(3000)
  // Turning a job off keeps the old time; turning it on moves it, so nothing due in between is
  // made up for.
  expect(checkedAfter({ enabled: false }, 4000)).toBe(3000)
  expect(checkedAfter({ enabled: true }, 5000)).toBe(5000)
})

test('runs are kept until there are too many of them, or their job goes', () => {
  const { id } = create()
  const other = create({ name: 'Other' })
  const run = (cronId: string, at: number): Omit<AutocronRun, 'id'> => ({
    cronId,
    at,
    plannedAt: at,
    trigger: 'scheduled',
    status: 'started',
    missedCount: 0,
  })
  const many = Array.from({ length: 499 }, (_, index) => ({ id: `${index}`, ...run(id, 0) }))
  // Fills the history to its limit of 500, with the only run of the other job in last place.
  records.set('autocronRuns', [...many, { id: 'oldest', ...run(other.id, 0) }])
  // The new run goes in front, which makes 501, and the cut at 500 drops “oldest”.
  const added = store.addRun(run(id, 1))
  expect([store.runs().length, store.runs()[0], store.runs(other.id)]).toEqual([500, added, []])

  const kept = store.addRun(run(other.id, 2))
  // The elements are evaluated in order: the job is found by name, then removed, then no longer
  // there.
  expect([store.get('PLAN')?.id, store.remove(id), store.remove(id)]).toEqual([id, true, false])
  // A run may end after its job was removed; it is returned but not kept.
  store.addRun(run(id, 3))
  expect(store.runs()).toEqual([kept])
  expect(store.checkedTimes()).toEqual({ [other.id]: 1000 })
})
