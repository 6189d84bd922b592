/*
 * Drives the cron service over a real record store in a temporary folder, while sessions, loops,
 * notifications and the clock are fakes. The fakes read the shared `now` and `hidden` at each
 * call, so a test moves time or changes a session's state by assigning to them, also after the
 * service is made. Looks are run by hand through `tickAfter`, without waiting for the timer. A
 * second `startService` in the same test finds the records of the first one but has a fresh
 * memory, which is how a restart is played.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { AutocronInput, AutocronJob, AutocronRun } from '../../shared/schedule/jobs'
import type { LoopSession } from '../../shared/schedule/loops'
import { openStore, type RecordStore } from '../records/store'
import { Refusal } from '../refusal'
import type { BackgroundState } from './background-sweep'
import { API_OFF_NOTE } from './cron-runs'
import { CronService, type CronServiceDeps } from './cron-service'
import { CronStore } from './cron-store'

const MINUTE = 60_000
/**
 * Half a minute past the full minute, in local time. A look one minute later, at 08:01:30, finds
 * 08:01:00 due for `* * * * *`, well clear of the boundary.
 */
const START = Date.parse('2026-05-05T08:00:30')
const LOOP = { id: 'loop', name: 'Nightly', path: '/loop', sourceWorkspaceId: 'w', createdAt: 0 }

let records: RecordStore
let now: number
/** The background sessions. */
let hidden: Map<string, BackgroundState | 'broken'>

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-crons-'))
  // Registered from the hook, so the folder goes after each test, whether it passed or failed.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  records = openStore(join(folder, 'config.json'), folder)
  now = START
  hidden = new Map()
})

/**
 * `changed` is spread last and so replaces the fakes. A test that passes its own `openSession`
 * must not count calls on the returned mock, which is then not wired in.
 */
function startService(changed: Partial<CronServiceDeps> = {}) {
  const store = new CronStore(records, '/home')
  // A revealed session leaves the background, so a later look doesn't find it among the hidden
  // ones.
  const reveal = vi.fn((id: string) => void hidden.delete(id))
  /** What the person hasn't read, by session. */
  const unread = new Map<string, string>()
  // Together with `withdrawQuestions`, this keeps the questions still open, while the mock's calls
  // keep all that were ever asked.
  const asked = vi.fn((id: string, text: string) => void unread.set(id, text))
  const notify = vi.fn()
  // The id comes from the number of hidden sessions, so the first one opened into an empty map is
  // `session 1`. Ids can repeat once a session has left the map.
  const openSession = vi.fn(async () => {
    const sessionId = `session ${hidden.size + 1}`
    hidden.set(sessionId, { kind: 'working' })
    return { sessionId, terminalStarted: true, promptSent: true }
  })
  const service = new CronService({
    store,
    openSession,
    background: {
      // Copied out, so that closing or revealing a session doesn't change a list already handed
      // over.
      hiddenSessionIds: () => [...hidden.keys()],
      state: (id: string) => {
        const state = hidden.get(id)!
        if (state === 'broken') throw new Error('The screen can’t be read')
        return state
      },
      reveal,
      // `shell` stands for a session without a conversation, which therefore could not be resumed
      // after closing.
      conversation: (id: string) =>
        id === 'shell' ? null : { agent: 'claude' as const, id, cwd: '/project', name: 'Plan' },
      close: (id: string) => void hidden.delete(id),
      askPerson: asked,
      isShown: id => id === 'read',
      withdrawQuestions: id => void unread.delete(id),
      resume: vi.fn(async () => 'resumed'),
    },
    loops: () => ({
      projects: [LOOP],
      sessions: [{ loopProjectId: 'loop', terminalId: 'terminal' } as LoopSession],
    }),
    hasTerminal: () => true,
    typeIntoLoop: async (_id: string, _text: string) => true,
    ensureMainWindow: async () => {},
    apiOn: () => true,
    notify,
    // Nothing can be brought to the front, so `openSession` of the service has to fall back on the
    // conversation kept with the run.
    focusSession: async () => false,
    now: () => now,
    ...changed,
  })
  // The default creator `app` doesn't wait for the API; another name such as `claude-code` does. A
  // refused job throws, so that a wrong setup isn't taken for a result.
  const create = (input: AutocronInput = {}, createdBy = 'app'): AutocronJob => {
    const job = { name: 'Plan', schedule: '* * * * *', agent: 'claude', cwd: '/project', prompt: 'Plan' }
    const created = service.create({ ...job, ...input }, createdBy)
    if (!created.ok) throw new Error(created.message)
    return created.cron
  }
  /** A look for due prompts after some minutes. */
  const tickAfter = (minutes: number) => {
    // The clock moves before the look. Zero looks again at the same moment, and a negative number
    // sets the clock back.
    now += minutes * MINUTE
    return service.tick()
  }
  return { store, service, create, tickAfter, openSession, notify, reveal, asked, unread }
}

test('what came due while the API was off is dropped for its jobs, and only for those', async () => {
  let isOn = false
  const { service, create, tickAfter, openSession } = startService({ apiOn: () => isOn })
  create({ name: 'Agent’s' }, 'claude-code')
  create({ name: 'Person’s' })
  create({ name: 'Off', enabled: false })
  await tickAfter(1)
  // At 08:01:30 the next full minute is 08:02:00, which is `START` plus 1.5 minutes.
  expect(service.state().crons).toMatchObject([
    { apiOff: true, nextRunAt: null, lastRun: null, problem: API_OFF_NOTE },
    { nextRunAt: START + 1.5 * MINUTE, lastRun: { status: 'started', sessionId: 'session 1' } },
    { nextRunAt: null, lastRun: null },
  ])
  // The name is given in lower case on purpose: the job is found all the same. The refused run is
  // kept too, and shows up in the list at the end.
  expect(await service.runNow('agent’s')).toMatchObject({ status: 'failed', note: API_OFF_NOTE })
  isOn = true
  // The look at 08:01:30 noted the agent's job as checked although it started nothing, so turning
  // the API on at that same moment brings nothing back.
  await service.tick()
  expect(openSession).toHaveBeenCalledTimes(1)
  await tickAfter(1)
  // One start from before, plus one for each of the two enabled jobs at 08:02:30.
  expect(openSession).toHaveBeenCalledTimes(3)
  expect(service.runs('Agent’s')).toMatchObject([
    { trigger: 'scheduled', missedCount: 0 },
    { note: API_OFF_NOTE },
  ])
})

test('no prompt starts that could start again after the next start', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { create, tickAfter, openSession } = startService()
  create()
  // The look has to be written down before its runs start. When that write fails, `tick` logs the
  // error and starts nothing, and the prompt stays due for the next look.
  const write = vi.spyOn(records, 'change').mockImplementation(() => {
    throw new Error('ENOSPC')
  })
  await tickAfter(1)
  expect(openSession).not.toHaveBeenCalled()
  expect(error).toHaveBeenCalledOnce()
  write.mockRestore()
  await tickAfter(0)
  expect(openSession).toHaveBeenCalledOnce()
  // Written once for all jobs, and that before their runs.
  create({ name: 'Other' })
  const writes = vi.spyOn(records, 'change')
  // Both sessions are asked for after the single write of the look, and before either failure is
  // recorded with a write of its own.
  openSession.mockImplementation(async () => {
    expect(writes).toHaveBeenCalledTimes(1)
    throw new Error('No folder')
  })
  await tickAfter(1)
  expect(openSession).toHaveBeenCalledTimes(3)
})

test('a run that the end of Orvane cut short has failed, and is not started again', async () => {
  const { store, create, tickAfter } = startService({ openSession: () => new Promise(() => {}) })
  const { id } = create()
  // Not awaited, since this session never opens. The look itself runs before the first wait inside
  // `tick`, so the run is already stored on the next line.
  void tickAfter(1)
  expect(store.runs(id)).toMatchObject([{ status: 'starting' }])

  const next = startService()
  // `start` settles the leftovers before it returns, and `stop` then clears the interval, so no
  // timer outlives the test.
  next.service.start()
  next.service.stop()
  await next.tickAfter(0)
  const note = 'Orvane ended while it was starting'
  expect(next.store.runs(id)).toMatchObject([{ status: 'failed', note }])
  expect(next.notify).toHaveBeenCalledExactlyOnceWith('Autocron failed: Plan', note)
  // 08:01 was noted as checked by the first service, so at the same clock time it is no longer
  // due.
  expect(next.openSession).not.toHaveBeenCalled()
})

test('a clock that is set back runs nothing twice, and one that was ahead silences nothing', async () => {
  const { service, create, tickAfter } = startService()
  const { id } = create({ schedule: '0 * * * *', missed: { policy: 'skip' } })
  const planned = () => service.runs(id).map(({ plannedAt }) => new Date(plannedAt).getHours())
  await tickAfter(60)
  // From 09:00:30 back to 08:30:30 and forward again: 09:00 comes up a second time, but a
  // scheduled run with that planned time is kept already, so it is passed over.
  await tickAfter(-30)
  await tickAfter(30)
  expect(planned()).toEqual([9])
  // A day ahead by mistake.
  await tickAfter(24 * 60)
  // The look made a day ahead must not hold back the real 10:00. The newest run comes first: 10:00
  // today, 09:00 tomorrow, 09:00 today.
  await tickAfter(-24 * 60)
  await tickAfter(60)
  expect(planned()).toEqual([10, 9, 9])
})

test('a slow start makes no other job late', async () => {
  const slow = new Promise<never>(() => {})
  const { service, create, tickAfter } = startService({
    openSession: ({ prompt }) =>
      prompt === 'slow' ? slow : Promise.resolve({ sessionId: 's', terminalStarted: true, promptSent: true }),
  })
  create({ name: 'Slow', prompt: 'slow' })
  create({ name: 'Quick', schedule: '5 * * * *' })
  void tickAfter(1)
  // The look at 08:05:30 skips the job that is still starting and so waits for the quick one
  // alone. The race lets the test reach its expectations even if that look hung.
  await Promise.race([tickAfter(4), new Promise(setImmediate)])
  expect(service.runs('Quick')).toMatchObject([{ trigger: 'scheduled', status: 'started' }])
  expect(service.runs('Slow')).toMatchObject([{ status: 'starting' }])
})

test.each<[string, Partial<CronServiceDeps>, Partial<AutocronRun>]>([
  ['no window', { ensureMainWindow: () => Promise.reject(new Error('no window')) }, { note: 'no window' }],
  [
    'no terminal',
    { openSession: async () => ({ sessionId: 's', terminalStarted: false, promptSent: false }) },
    { note: 'the terminal did not start', sessionId: 's' },
  ],
  [
    'a question',
    { openSession: async () => ({ sessionId: 's', terminalStarted: true, promptSent: false, note: 'asks' }) },
    { note: 'asks', sessionId: 's' },
  ],
])('a run that fails for %s is recorded, told and shown', async (_, deps, record) => {
  const { service, create, reveal, notify } = startService(deps)
  create()
  const run = await service.runNow('Plan')
  expect(run).toMatchObject({ status: 'failed', trigger: 'manual', ...record })
  expect(notify).toHaveBeenCalledExactlyOnceWith('Autocron failed: Plan', record.note)
  // Without a session there is nothing to show, as when the window is missing.
  expect(reveal.mock.calls).toEqual(record.sessionId ? [[record.sessionId]] : [])
})

test('a job runs once at a time, and its session is left alone while it opens', async () => {
  let opened = (_: { sessionId: string; terminalStarted: boolean; promptSent: boolean }) => {}
  const { service, create, tickAfter, reveal, notify } = startService({
    openSession: () =>
      new Promise(resolve => {
        // The session is in the background before its id is known to the run, which is the gap
        // that `isOpeningSession` covers.
        hidden.set('new', { kind: 'working' })
        opened = resolve
      }),
  })
  create()
  const first = service.runNow('Plan')
  // The first call marks the job as starting before it waits for anything, so the second one is
  // refused at once, without a notification.
  expect(await service.runNow('Plan')).toMatchObject({ note: 'the previous run was still starting' })
  // The session is asked for only after the wait for the main window, hence not yet at this point.
  await eventually(() => expect(hidden.has('new')).toBe(true))
  await tickAfter(0)
  expect([reveal.mock.calls, notify.mock.calls]).toEqual([[], []])
  opened({ sessionId: 'new', terminalStarted: true, promptSent: true })
  expect(await first).toMatchObject({ status: 'started', sessionId: 'new' })
  await tickAfter(0)
  expect(reveal).not.toHaveBeenCalled()
  // With the job gone, nobody looks after its session any more, so the next look brings it to
  // light.
  service.remove('Plan')
  await tickAfter(0)
  expect(reveal).toHaveBeenCalledExactlyOnceWith('new')
})

test('a prompt that could not be typed into its loop says why', async () => {
  const { service, create, tickAfter } = startService({
    // `one\nline` arrives with its line break turned into a space. `three` gets false, meaning the
    // text stayed in the input box. For `four`, the shell detail outweighs the note that belongs
    // to `no_agent`.
    typeIntoLoop: async (_, text) => {
      if (text === 'two') throw new Refusal('input_busy', 'Not now.')
      if (text === 'four') throw new Refusal('no_agent', 'No agent.', { isShell: true })
      return text === 'one line'
    },
  })
  const loop = { mode: 'attach', loopProjectId: 'loop' }
  for (const prompt of ['one\nline', 'two', 'three', 'four']) create({ ...loop, name: prompt, prompt })
  create({ ...loop, name: 'gone', loopProjectId: 'gone' })
  // The second look comes while the jobs are still starting, so it passes over them and no prompt
  // is typed twice.
  await Promise.all([tickAfter(1), service.tick()])
  expect(
    service.state().crons.map(({ lastRun, problem }) => [lastRun!.sessionId, lastRun!.note, problem]),
  ).toEqual([
    ['terminal', undefined, undefined],
    ['terminal', expect.stringContaining('already has text'), undefined],
    ['terminal', expect.stringContaining('still in the input box'), undefined],
    ['terminal', expect.stringContaining('only the shell is left'), undefined],
    [undefined, 'the Loop project was removed', 'the Loop project was removed'],
  ])
})

/**
 * Counted back from `START`, so the idle time grows once a test moves the clock on.
 */
const idle = (minutes: number): BackgroundState => ({ kind: 'idle', since: START - minutes * MINUTE })
const begun = { plannedAt: 0, at: 0, trigger: 'manual', status: 'started', missedCount: 0 } as const

test('background sessions ask, end or come to light, each for itself', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { service, store, create, tickAfter, asked, unread, reveal } = startService()
  // Due at midnight on 1 January, so no scheduled run gets in the way of those added by hand.
  const { id } = create({ schedule: '0 0 1 1 *' })
  const sessions = ['broken', 'asks', 'idle', 'shell', 'young', 'read', 'gone']
  // `unknown` is left out here, so it is a background session that no run names.
  for (const sessionId of sessions) store.addRun({ cronId: id, ...begun, sessionId })
  hidden = new Map<string, BackgroundState | 'broken'>([
    ['broken', 'broken'],
    ['unknown', idle(0)],
    ['asks', { kind: 'question', question: 'Do it?' }],
    ['idle', idle(10)],
    ['shell', idle(10)],
    ['young', idle(9)],
    ['read', idle(10)],
    ['gone', { kind: 'idle', since: 0 }],
  ])
  await tickAfter(0)
  // A second look at the same moment shows that nothing is asked or revealed twice, and that the
  // session whose state throws doesn't stop the others.
  await tickAfter(0)
  expect(asked.mock.calls).toEqual([['asks', 'Autocron “Plan” is waiting for you: Do it?']])
  expect(reveal.mock.calls).toEqual([['unknown'], ['shell']])
  // Ten idle minutes close a session and nine don't. `read` has been idle just as long, but stays
  // because it is shown.
  expect([...hidden.keys()]).toEqual(['broken', 'asks', 'young', 'read', 'gone'])
  const closed = service.runs(id)!.find(({ sessionId }) => sessionId === 'idle')
  expect(closed).toMatchObject({ closedAt: START, conversation: { id: 'idle' } })

  // The same question after work in between is asked again.
  expect(unread.size).toBe(1)
  // Going back to work withdraws the open question, so the same words afterwards count as a new
  // one.
  hidden.set('asks', { kind: 'working' })
  await tickAfter(0)
  expect(unread.size).toBe(0)
  hidden.set('asks', { kind: 'question', question: 'Do it?' })
  await tickAfter(0)
  expect(asked).toHaveBeenCalledTimes(2)

  // The closed run is taken up again under the id of the resumed session, and loses its closing
  // time.
  expect(await service.openSession('idle')).toBe(true)
  expect(service.runs(id)!.find(run => run.id === closed!.id)).toMatchObject({ sessionId: 'resumed' })
  expect(service.runs(id)!.some(run => run.closedAt)).toBe(false)
  // `young` was never closed, so its run has no conversation to go on with.
  expect(await service.openSession('young')).toBe(false)
})

test('an agent that rests after an error has failed', async () => {
  const { service, store, create, tickAfter, notify, reveal } = startService()
  const { id } = create({ schedule: '0 0 1 1 *' })
  store.addRun({ cronId: id, ...begun, sessionId: 'limit' })
  hidden.set('limit', { kind: 'failed', since: START, error: 'API Error: 429' })
  // 54 seconds of rest are not yet a failure; the next look, at 60 seconds, makes it one. The look
  // a minute later must not tell of it again.
  await tickAfter(0.9)
  expect(notify).not.toHaveBeenCalled()
  await tickAfter(0.1)
  await tickAfter(1)
  expect(service.runs(id)).toMatchObject([{ status: 'failed', note: 'API Error: 429' }])
  expect(notify).toHaveBeenCalledExactlyOnceWith('Autocron failed: Plan', 'API Error: 429')
  expect(reveal).toHaveBeenCalledExactlyOnceWith('limit')
})

test('the next start tells of the agents that had not done their work, and of no others', async () => {
  const last = startService()
  const { id } = last.create({ schedule: '0 0 1 1 *' })
  const sessions: [string, BackgroundState][] = [
    ['asks', { kind: 'question', question: 'Do it?' }],
    ['works', { kind: 'working' }],
    ['works again', idle(1)],
    ['limit', { kind: 'failed', since: START, error: 'API Error: 429' }],
    ['has just finished', { kind: 'working' }],
  ]
  for (const [sessionId] of sessions) last.store.addRun({ cronId: id, ...begun, sessionId })
  hidden = new Map(sessions)
  await last.tickAfter(0)
  // These two change after the last regular look, so only `noteBackground` can catch that one is
  // busy again and the other is done.
  hidden.set('works again', { kind: 'working' })
  hidden.set('has just finished', idle(0))
  last.service.noteBackground()
  // The terminals end first.
  for (const [sessionId] of sessions) hidden.set(sessionId, { kind: 'gone' })
  // A look at sessions that are gone must neither overwrite what was noted before nor withdraw the
  // open question.
  await last.tickAfter(0)
  expect([...last.unread.keys()]).toEqual(['asks'])

  const next = startService()
  next.service.start()
  next.service.stop()
  const note = 'Orvane ended before it was done — open its session to go on'
  // Newest run first. The finished session and the one resting after an error are not among them.
  expect(next.reveal.mock.calls.flat()).toEqual(['works again', 'works', 'asks'])
  expect(next.notify.mock.calls).toEqual(Array(3).fill(['Autocron failed: Plan', note]))
  const failed = next.service.runs(id).filter(run => run.status === 'failed' && run.note === note)
  expect(failed).toHaveLength(3)
})
