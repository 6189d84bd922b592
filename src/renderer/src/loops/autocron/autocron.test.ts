/*
 * Checks the parts of the job form and the run list that need no rendering: the input made from a
 * draft, the changes an edit sends, and the words for a run. `sent` goes the form's way:
 * `draftOf`, the changed fields on top, then `inputOf`.
 */
import { expect, test } from 'vitest'
import type { AutocronJob, AutocronRun } from '../../../../shared/schedule/jobs'
import { changesTo, draftOf, inputOf, type JobDraft } from './draft'
import { formatWhen, runDetail, runOutcome } from './words'

/**
 * The order matters: a draft without a job picks the first, `one`, while `JOB` uses `two`, so a
 * mix-up shows.
 */
const PROJECTS = ['one', 'two'].map(id => ({
  id,
  name: id,
  path: `/${id}`,
  sourceWorkspaceId: id,
  createdAt: 1,
}))
const JOB: AutocronJob = {
  id: 'j',
  name: 'Plan',
  enabled: true,
  schedule: '0 9 * * 1-5',
  mode: 'attach',
  loopProjectId: 'two',
  prompt: 'Plan the day',
  missed: { policy: 'notify', withinMinutes: 90 },
  createdAt: 1,
  updatedAt: 1,
  createdBy: 'app',
}

/** What would be sent for a job after some fields were changed. */
const sent = (job: AutocronJob | null, changed: Partial<JobDraft> = {}, projects = PROJECTS) => {
  const checked = inputOf({ ...draftOf(job, projects), ...changed }, job, projects)
  return checked.ok ? checked.input : checked.message
}

// Hours are typed as text and stored as minutes, so 1.5 becomes 90 and 168 becomes 10 080. Null
// stands for a refusal.
test.each([
  ['0.5', 30],
  ['1.5', 90],
  ['168', 10_080],
  ['0', null],
  ['169', null],
  ['', null],
  [' ', null],
  ['soon', null],
])('"if within" %j is %s minutes', (withinHours, withinMinutes) => {
  const refused = '“If within” must be between 1 and 168 hours.'
  const accepted = expect.objectContaining({ missed: { policy: 'once', withinMinutes } })
  expect(sent(null, { withinHours })).toEqual(withinMinutes === null ? refused : accepted)
})

test('a new session is started by a command or a template, and the other one is cleared', () => {
  expect(sent(null, { agent: 'codex', cwd: '/x' })).toMatchObject({ agent: 'codex', template: '', cwd: '/x' })
  // Starts from a template, so the last check shows that switching to a command clears the
  // template and falls back to `claude`.
  const byTemplate = { ...JOB, mode: 'new' as const, template: 'Sweep', cwd: '/x' }
  expect(sent(byTemplate)).toMatchObject({ agent: '', template: 'Sweep' })
  expect(sent(byTemplate, { startsBy: 'command' })).toMatchObject({ agent: 'claude', template: '' })
})

test('a prompt goes to the loop that was chosen, and to no other one when that is gone', () => {
  expect(sent(null, { mode: 'attach' })).toMatchObject({ loopProjectId: 'one' })
  expect(sent(JOB)).toMatchObject({ loopProjectId: 'two', missed: JOB.missed })
  // With only `one` left, the job's own loop `two` is gone. The prompt must not slip into `one`.
  expect(sent(JOB, {}, PROJECTS.slice(0, 1))).toBe('Choose the loop that the prompt is typed into.')
})

// Each row is what was written and what may be sent. In the second row the schedule is written but
// equals the job's, so only the prompt goes out.
test.each<[Partial<JobDraft>, object]>([
  [{}, {}],
  [{ prompt: 'Go', schedule: JOB.schedule }, { prompt: 'Go' }],
  [{ policy: 'once', withinHours: '2' }, { missed: { policy: 'once', withinMinutes: 120 } }],
  [
    { mode: 'new', cwd: '/x' },
    { mode: 'new', cwd: '/x', agent: 'claude', template: '' },
  ],
])('an edit of %j says only what it changes', (written, changes) => {
  const checked = inputOf({ ...draftOf(JOB, PROJECTS), ...written }, JOB, PROJECTS)
  expect(checked.ok && changesTo(JOB, checked.input, PROJECTS)).toEqual(changes)
})

test('a run says what became of it', () => {
  const at = new Date(2026, 2, 7, 8, 0).getTime()
  const run: AutocronRun = {
    id: 'r',
    cronId: 'j',
    plannedAt: at,
    at,
    trigger: 'caught-up',
    status: 'started',
    missedCount: 2,
    closedAt: at,
  }
  const when = formatWhen(at)
  expect(runOutcome(run).word).toBe('caught up')
  expect(runDetail(run)).toBe(
    `late, ran at ${when} · 2 earlier folded in · closed when done, ${when} — Resume opens the conversation again`,
  )
  // Once `closedAt` is taken away as well, the note is all that is left to say.
  const missed: AutocronRun = { ...run, trigger: 'scheduled', status: 'missed', missedCount: 0, note: 'Off' }
  expect([runOutcome(missed).word, runDetail({ ...missed, closedAt: undefined })]).toEqual(['missed', 'Off'])
  expect(formatWhen(at, at)).toMatch(/^Today /)
  // 366 days on is another year, leap year or not, so the year must appear in the words.
  expect(formatWhen(at, at + 366 * 24 * 60 * 60 * 1000)).toContain(String(new Date(at).getFullYear()))
  expect(formatWhen(null)).toBe('—')
})
