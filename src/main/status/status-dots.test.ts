/*
 * Checks how the state of each agent is worked out and shown to people, from raw signals up to the
 * published dots. What the screen, the agent's own word, hooks, the process table and transcripts
 * tell is passed in as small functions that read local variables, so a test changes a variable and
 * asks again. AgentActivities weighs these signals, and the poller turns its verdicts into
 * messages of changes, with UnseenDone adding the turns that nobody saw end. Most timing rests on
 * fake timers or on an injected clock, and the steps within a test build on each other, because
 * the objects remember what they saw before.
 */
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { SessionScreenStatusMessage } from '../../shared/session-screen-status'
import type { OwnState } from '../agent-programs/agent-program'
import type { ScreenStatus } from '../agent-programs/screen/screen-status'
import type { RecordStore } from '../records/store'
import { AgentActivities } from './agent-activities'
import { AgentStatusResolver } from './agent-status-resolver'
import { CodexSubAgents } from './codex-sub-agents'
import { FileTails } from './file-tails'
import type { AgentActivity } from './judge-agent'
import { LastTurnApiErrors } from './last-turn-api-errors'
import { lastCodexError, lastTurnError } from './last-turn-error'
import { LinkedConversations } from './linked-conversations'
import { ProgramsInFront } from './programs-in-front'
import { ReportedStatuses } from './reported-statuses'
import { SessionScreenStatusPoller } from './session-screen-status-poller'
import { UnseenDone } from './unseen-done'

describe('the dots', () => {
  let activities: Record<string, AgentActivity>
  let exited: string[]
  let pageInFront: number | null
  let messages: SessionScreenStatusMessage[]
  let unseenDone: UnseenDone
  let poller: SessionScreenStatusPoller

  beforeEach(() => {
    // The clock starts at 5000 and stands still unless a test moves it, which is why a mark set in
    // these tests carries unseenSince 5000.
    vi.useFakeTimers({ now: 5000 })
    activities = { a: { state: 'idle' } }
    exited = []
    pageInFront = 1
    messages = []
    // Reads pageInFront anew at each question, so a test switches windows by assigning the
    // variable.
    unseenDone = new UnseenDone(() => pageInFront)
    poller = new SessionScreenStatusPoller({
      screens: { ids: () => Object.keys(activities), hasExited: id => exited.includes(id) },
      activities: { readForPeople: id => activities[id]! },
      unseenDone,
      publish: message => messages.push(message),
    })
    onTestFinished(() => {
      poller.stop()
      vi.useRealTimers()
    })
  })

  // Runs one round by hand, without the timer, and returns only what that round changed.
  // UnseenDone compares the previous state with the next, so each state has to be seen by a round
  // of its own to count.
  const becomes = (activity: AgentActivity) => {
    activities['a'] = activity
    return poller.tick()
  }

  test('tell changes only, within half a second, and everything to whoever comes later', async () => {
    poller.start()
    expect(messages).toEqual([{ enabled: true, running: true, reset: true, changes: [] }])
    // Nothing changes in these three seconds. The later check that just one message followed the
    // first also proves that rounds without news publish nothing.
    await vi.advanceTimersByTimeAsync(3000)
    activities['a'] = { state: 'waiting', question: 'Run it?' }
    await vi.advanceTimersByTimeAsync(500)
    const changes = [{ sessionId: 'a', state: 'waiting', question: 'Run it?' }]
    expect(messages.slice(1)).toEqual([{ enabled: true, running: true, reset: false, changes }])
    expect(poller.snapshot()).toEqual({ enabled: true, running: true, reset: true, changes })

    // The state stays waiting and only the question differs, which must still count as a change.
    expect(becomes({ state: 'waiting', question: 'And this?' })).toHaveLength(1)
    // A session that is gone from the list is told once as idle, so that whoever listens doesn't
    // keep its last state.
    delete activities['a']
    expect(poller.tick()).toEqual([{ sessionId: 'a', state: 'idle' }])

    poller.setSidebarShown(false)
    expect(messages.at(-1)).toEqual({ enabled: false, running: true, reset: false, changes: [] })
    poller.stop()
    expect(messages.at(-1)).toEqual({ enabled: false, running: false, reset: true, changes: [] })
  })

  test('mark a turn that ended unseen until somebody looks', () => {
    becomes({ state: 'working' })
    const done = [{ sessionId: 'a', state: 'done', unseenSince: 5000 }]
    expect(becomes({ state: 'idle' })).toEqual(done)
    // The mark keeps the moment when the turn ended. A later round at 6000 finds it already set
    // and leaves it at 5000, so there is nothing new to tell.
    vi.setSystemTime(6000)
    expect(poller.tick()).toEqual([])

    // Session a is shown by page 2 only. With page 1 in front, or no page at all, it isn't looked
    // at and the mark stays; being on the screen of a window behind is not enough.
    unseenDone.setOnScreen(1, ['b'])
    unseenDone.setOnScreen(2, ['a'])
    for (const page of [1, null]) {
      pageInFront = page
      expect(poller.tick()).toEqual([])
    }
    pageInFront = 2
    expect(poller.tick()).toEqual([{ sessionId: 'a', state: 'idle' }])
    // Once seen, the mark must not come back when the person leaves: the state went from idle to
    // idle, and without work before it no new mark is set.
    pageInFront = null
    expect(poller.tick()).toEqual([])
  })

  test('mark a turn that ended a moment after its question was answered in a chat', () => {
    // Waiting followed by idle normally leaves no mark. The noted answer makes the wait count as
    // work, and it outlasts the round that still sees the old question, since it is dropped only
    // when the state is no longer waiting.
    becomes({ state: 'waiting' })
    unseenDone.noteAnswered('a')
    expect(becomes({ state: 'waiting' })).toEqual([])
    expect(becomes({ state: 'idle' })).toEqual([{ sessionId: 'a', state: 'done', unseenSince: 5000 }])
    // The answer was used up by the idle round before, so this second wait, which nobody answered,
    // ends without a mark.
    becomes({ state: 'waiting' })
    expect(becomes({ state: 'idle' })).toEqual([{ sessionId: 'a', state: 'idle' }])
  })

  test('mark no turn that was watched, that ended on a question or an error, or whose shell has ended', () => {
    unseenDone.setOnScreen(1, ['a'])
    becomes({ state: 'working' })
    expect(becomes({ state: 'idle' })).toEqual([{ sessionId: 'a', state: 'idle' }])

    unseenDone.setOnScreen(1, [])
    // The round just before idle decides. Here it saw waiting or error rather than working, and no
    // answer was noted, so the work before it doesn't count.
    for (const state of ['waiting', 'error'] as const) {
      becomes({ state: 'working' })
      becomes({ state })
      expect(becomes({ state: 'idle' })).toEqual([{ sessionId: 'a', state: 'idle' }])
    }

    becomes({ state: 'working' })
    // Going from working to idle unwatched would set a mark, but a terminal that has exited is to
    // show plain idle.
    exited = ['a']
    expect(becomes({ state: 'idle' })).toEqual([{ sessionId: 'a', state: 'idle' }])
  })

  test('go on after a round that failed', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    // A missing activity makes the round fail. The log is checked right after start, without
    // moving the timers, so the first round has to run within start itself.
    activities['a'] = undefined as unknown as AgentActivity
    poller.start()
    expect(log).toHaveBeenCalledWith('[session-screen-status] tick failed:', expect.anything())
    activities['a'] = { state: 'working' }
    // The failure must not end the timer: a later round picks up the working state without another
    // start.
    await vi.advanceTimersByTimeAsync(1000)
    expect(poller.snapshot().changes).toEqual([{ sessionId: 'a', state: 'working' }])
    log.mockRestore()
  })
})

/** Nobody types there. */
const UNTYPED = { has: () => true, typedAt: () => 0, takesPastesSince: () => 0, awaitsMessage: () => false }

test('what an agent does is told from its screen, also after the clock was set back', () => {
  let now = 10_000
  let busy = true
  const activities = new AgentActivities(
    {
      screens: () => ({
        ids: () => ['a'],
        hasExited: () => false,
        lastOutputAt: () => now,
        ...UNTYPED,
        screenStatus: () => ({ busy, question: null }),
      }),
      ownState: () => null,
      told: () => null,
      isShellInFront: () => false,
      lastTurnError: () => null,
      subAgentsWork: () => false,
    },
    () => now,
  )
  expect(activities.count()).toEqual({ working: 1, waiting: 0 })
  // The clock falls from 10,000 to 1000 while the earlier work is remembered with the later time.
  // Were that time trusted, the agent would seem to have worked just now, and would go on showing
  // as working.
  now = 1000
  busy = false
  expect(activities.read('a')).toEqual({ state: 'idle' })
})

test('an agent that says for a moment that it rests works on', () => {
  let now = 10_000
  let says: OwnState | undefined = { state: 'idle', since: now }
  const onPause = vi.fn()
  const activities = new AgentActivities(
    {
      screens: () => ({
        ids: () => ['a'],
        hasExited: () => false,
        lastOutputAt: () => now,
        ...UNTYPED,
        screenStatus: () => ({ busy: false, question: null }),
      }),
      ownState: () => says,
      told: () => null,
      isShellInFront: () => false,
      lastTurnError: () => null,
      subAgentsWork: () => false,
      onPause,
    },
    () => now,
  )
  // Sets what the agent says of itself and reads the verdict at once. Each call also feeds the
  // memory of earlier work, so the order of the calls below matters.
  const is = (state: OwnState['state'], since: number) => {
    says = { state, since }
    return activities.read('a').state
  }
  // It has only just started.
  expect(is('idle', now)).toBe('idle')
  expect(is('working', now)).toBe('working')
  now += 10_000
  // The rest began 20 ms ago and counts only after 500 ms, so the agent still works, and onPause
  // is told the 480 ms that are left.
  expect(is('idle', now - 20)).toBe('working')
  expect(onPause.mock.calls).toEqual([[480]])
  // When the agent says nothing at all for a moment, the verdict must not drop to idle either,
  // though the screen isn't busy.
  says = undefined
  expect(activities.read('a').state).toBe('working')
  // Work in between starts the wait anew: the rest that begins at 20,000 is believed at 20,500 and
  // not before.
  expect(is('working', now)).toBe('working')
  expect(is('idle', now)).toBe('working')
  now += 500
  expect(is('idle', now - 500)).toBe('idle')
  // Once the rest is believed, a newer start of it doesn't bring the work back.
  expect(is('idle', now)).toBe('idle')
})

test.each<[AgentActivity['state'], ScreenStatus]>([
  ['working', { busy: true, question: null, hasInputBox: true }],
  ['waiting', { busy: false, question: null, hasInputBox: true }],
  // Under its spinner, something else than its input box has the keys.
  ['waiting', { busy: true, question: null }],
])('an agent that says it waits is %s by a screen that tells %j', (state, screenStatus) => {
  // The agent's own word is waiting in all three cases, so only the screen makes the difference.
  // Busy overrules the word only while the input box is there.
  const activities = new AgentActivities({
    screens: () => ({
      ids: () => ['a'],
      hasExited: () => false,
      lastOutputAt: () => 0,
      ...UNTYPED,
      screenStatus: () => screenStatus,
    }),
    ownState: () => ({ state: 'waiting', since: 0 }),
    told: () => null,
    isShellInFront: () => false,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  })
  expect(activities.read('a').state).toBe(state)
  // The agent's own state is given out after the same correction by the screen, not as the raw
  // word.
  expect(activities.ownState('a')).toBe(state)
})

test('people are not told that an agent works while it only starts its servers', () => {
  let now = 10_000
  let typedAt = 8000
  let screenStatus: ScreenStatus = { busy: false, question: null, hasInputBox: true }
  const activities = new AgentActivities(
    {
      screens: () => ({
        ids: () => ['a'],
        hasExited: () => false,
        lastOutputAt: () => now,
        ...UNTYPED,
        // These two have to follow the spread, or its constant zeros would replace them. The last
        // typing at 8000 lies before the program took pastes at 9000, so nothing was typed to the
        // agent itself.
        typedAt: () => typedAt,
        takesPastesSince: () => 9000,
        screenStatus: () => screenStatus,
      }),
      ownState: () => ({ state: 'working', since: 0 }),
      told: () => null,
      isShellInFront: () => false,
      lastTurnError: () => null,
      subAgentsWork: () => false,
    },
    () => now,
  )
  // Gives the verdict for people first and the plain one second. They differ only while the agent
  // says that it works but nobody has asked it anything yet.
  const told = () => [activities.readForPeople('a').state, activities.read('a').state]
  expect(told()).toEqual(['idle', 'working'])
  // Typing at 9500 comes after 9000, so it went to the agent, and its work is now shown to people
  // too.
  typedAt = 9500
  expect(told()).toEqual(['working', 'working'])

  // It was started with a prompt, and writes its answer after it was seen at work.
  typedAt = 8000
  screenStatus = { ...screenStatus, busy: true }
  expect(told()).toEqual(['working', 'working'])
  // The screen is no longer busy and the typing is still the early one. That it was once seen busy
  // has to be remembered for people to be told of work.
  now += 1000
  screenStatus = { ...screenStatus, busy: false }
  expect(told()).toEqual(['working', 'working'])
})

test('a question that a hook repeats while it stands there no longer waits once it is dismissed', () => {
  let now = 10_000
  let lastOutputAt = 10_000
  let question: string | null = 'Run it?'
  let at = 10_000
  const activities = new AgentActivities(
    {
      screens: () => ({
        ids: () => ['a'],
        hasExited: () => false,
        lastOutputAt: () => lastOutputAt,
        ...UNTYPED,
        screenStatus: () => ({ busy: false, question }),
      }),
      ownState: () => null,
      told: () => ({ terminalId: 'a', status: 'ready', source: 'hook', awaitingInput: true, at }),
      isShellInFront: () => false,
      lastTurnError: () => null,
      subAgentsWork: () => false,
    },
    () => now,
  )
  // Ten reads, from 10,000 to 19,000, see the question on the screen, and the clock ends at
  // 20,000.
  for (; now < 20_000; now += 1000) expect(activities.read('a').state).toBe('waiting')
  // The hook's last repeat is dated 16,500, when the question still stood there, and it goes on
  // saying that input is awaited. The screen lost the question with the output at 20,000, and at
  // 31,000 the old report must no longer win.
  at = 16_500
  question = null
  lastOutputAt = now
  now += 11_000
  expect(activities.read('a')).toEqual({ state: 'idle' })
})

test('the process table is read when a terminal has something new to tell, and once for all of them', async () => {
  vi.useFakeTimers({ now: 100_000 })
  onTestFinished(() => void vi.useRealTimers())
  const claude = { reader: 'claude', pid: 1, startedAt: 0 } as const
  const shell = { reader: 'shell', pid: 2, startedAt: 0 } as const
  let shells = new Map<string, typeof claude | typeof shell>([
    ['agent', claude],
    ['shell', shell],
  ])
  let isAlive = true
  const lastOutputAt: Record<string, number> = { agent: 0, shell: 0 }
  // Answers with whatever map the variable holds at the time. The test puts in a new map rather
  // than changing the old one, since the old one was already handed out and would change under
  // whoever kept it.
  const read = vi.fn(async () => shells)
  const onChanged = vi.fn()
  const fronts = new ProgramsInFront({
    read,
    lastOutputAt: id => lastOutputAt[id]!,
    title: () => undefined,
    onChanged,
    isAlive: () => isAlive,
  })
  // Each round moves the clock by a second before it asks. The answer is what is known so far, so
  // the result of a read started by one round shows in the next.
  const ask = async () => {
    await vi.advanceTimersByTimeAsync(1000)
    return [fronts.isShell('agent'), fronts.isShell('shell')]
  }
  // The first question only sets the read going, so both answers are null. The second round has
  // them, and both terminals were served by one read.
  expect(await ask()).toEqual([null, null])
  expect(await ask()).toEqual([false, true])
  await ask()
  expect(read).toHaveBeenCalledOnce()

  // An agent that prints is there.
  lastOutputAt['agent'] = Date.now() + 500
  await ask()
  expect(read).toHaveBeenCalledOnce()

  // It was killed, and the shell prompts.
  shells = new Map(shells).set('agent', shell)
  isAlive = false
  await ask()
  expect(await ask()).toEqual([true, true])
  expect(read).toHaveBeenCalledTimes(2)
  // Once for the first answers, and once for the agent that gave way to the shell. Rounds that
  // found nothing new told nobody.
  expect(onChanged).toHaveBeenCalledTimes(2)

  // The last read now lies far in the future, at over 100,000 against 1000. If that held back new
  // reads, the returned agent would go unseen; five rounds, up to 6000, have to be enough.
  vi.setSystemTime(1000)
  lastOutputAt['agent'] = 1000
  shells = new Map(shells).set('agent', claude)
  for (let second = 0; second < 4; second++) await ask()
  expect(await ask()).toEqual([false, true])
})

test('a program that is about to start an agent is looked at again, even if that never stops printing', async () => {
  vi.useFakeTimers({ now: 100_000 })
  onTestFinished(() => void vi.useRealTimers())
  let reader: 'other' | 'codex' = 'other'
  const fronts = new ProgramsInFront({
    // The process's own pid stands for a program that is surely alive while the test runs.
    read: async () => new Map([['a', { reader, pid: process.pid, startedAt: 99_000 }]]),
    // The terminal has always printed this very moment, so waiting for it to fall quiet would
    // never lead to another read.
    lastOutputAt: () => Date.now(),
    title: () => '⠇ Name | folder',
    onChanged: () => {},
  })
  const ask = async () => {
    await vi.advanceTimersByTimeAsync(1000)
    return fronts.ownState('a')
  }
  // The first null means that nothing is known yet, the second that the program in front is not an
  // agent and has no state of its own.
  expect([await ask(), await ask()]).toEqual([null, null])
  reader = 'codex'
  await ask()
  expect(await ask()).toEqual({ state: 'working', since: 0 })
})

test('nothing is read for a session that was closed while its agent seemed to wait', async () => {
  vi.useFakeTimers()
  let ids = ['a', 'b']
  const screenStatus = vi.fn(() => ({ busy: false, question: null }))
  const screens = {
    ids: () => ids,
    hasExited: () => false,
    lastOutputAt: () => 0,
    ...UNTYPED,
    // Replaces the constant true of the spread, so that the closed session is really gone for
    // whoever asks about it.
    has: (id: string) => ids.includes(id),
    screenStatus,
  }
  // Lists only the sessions that are open when it is called, so a read after the closing no longer
  // knows a.
  const read = vi.fn(
    async () => new Map(ids.map(id => [id, { reader: 'claude' as const, pid: process.pid, startedAt: 0 }])),
  )
  let lastOutputAt = 0
  const fronts = new ProgramsInFront({
    read,
    lastOutputAt: () => lastOutputAt,
    title: () => undefined,
    onChanged: () => {},
  })
  const resolver = new AgentStatusResolver(
    () => [],
    () => 0,
  )
  // The parts are wired to each other here rather than replaced by constants, because the reads to
  // be ruled out would come from their working together.
  const activities = new AgentActivities({
    screens: () => screens,
    ownState: id => fronts.ownState(id),
    told: id => resolver.getStatus(id),
    isShellInFront: id => fronts.isShell(id) === true,
    lastTurnError: () => null,
    subAgentsWork: () => false,
  })
  const publish = vi.fn()
  const reported = new ReportedStatuses(resolver, activities, () => true, publish)
  onTestFinished(() => {
    reported.stop()
    vi.useRealTimers()
  })
  // Makes a look ready for input, which sets the watching of its state going before the session is
  // closed.
  resolver.applyObservedStatus('a', 'ready', 'heuristic')
  await vi.advanceTimersByTimeAsync(3000)
  ids = ['b']
  activities.forget('a')
  // Another session makes it look once more.
  lastOutputAt = Date.now()
  fronts.isShell('b')
  await vi.advanceTimersByTimeAsync(3000)
  fronts.isShell('b')
  // The reads caused by the closing and by the question about b are not counted. Whatever is
  // counted in the minute after this would come from a timer that still runs for a session that is
  // gone.
  read.mockClear()
  screenStatus.mockClear()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(publish).toHaveBeenLastCalledWith(expect.objectContaining({ status: 'idle' }))
  expect([read.mock.calls.length, screenStatus.mock.calls.length]).toEqual([0, 0])
})

describe('the API error that ended the last turn', () => {
  // The folder is made once, while the tests are collected, and shared by those below. The test of
  // the long transcript removes it, so a test that writes to it has to stand before that one.
  const folder = mkdtempSync(join(tmpdir(), 'errors-'))
  const path = join(folder, 'transcript.jsonl')
  const line = (record: object) => `${JSON.stringify(record)}\n`
  const failed = (content: unknown) =>
    line({ type: 'assistant', isApiErrorMessage: true, message: { content } })
  const text = (words: string) => [{ type: 'text', text: words }]

  test.each([
    ['in its parts', failed([...text('API\n Error:'), { type: 'x' }, ...text('529')]), 'API Error: 529'],
    ['as a text', failed('Overloaded'), 'Overloaded'],
    ['without words', failed([]), 'API Error'],
    ['cut short', failed('x'.repeat(400)), `${'x'.repeat(299)}…`],
    [
      'before records of other kinds',
      `${failed('Overloaded')}${line({ type: 'system' })}${line({ type: 'user', isSidechain: true })}half a rec`,
      'Overloaded',
    ],
    ['not after a new prompt', failed('Overloaded') + line({ type: 'user' }), null],
    ['not after an answer', failed('Overloaded') + line({ type: 'assistant', message: {} }), null],
    ['not in an empty transcript', '', null],
  ])('is found: %s', (_, transcript, error) => {
    writeFileSync(path, transcript)
    // A new reader for each case, since they all use the same path and one that remembers could
    // answer with the case before. In the case cut short, 400 letters become 299 and an ellipsis,
    // 300 characters in all.
    expect(new FileTails(lastTurnError).read(path)).toBe(error)
  })

  test('is found in a conversation of Codex', () => {
    const event = (payload: object) => line({ type: 'event_msg', payload })
    const failed = event({ type: 'task_complete', error: { message: 'No\n quota' } })
    // The text starts in the middle of a record, as the end of a long file does, and that piece
    // has to be skipped. The token count after the failure is no new turn and doesn't hide the
    // error, while a user's message does.
    expect(lastCodexError(`half a record\n${failed}${event({ type: 'token_count' })}`)).toBe('No quota')
    expect(lastCodexError(failed + event({ type: 'user_message', message: 'Go on' }))).toBeNull()
  })

  test('is read from the end of a long transcript, and again when it grows', () => {
    const tails = new FileTails(lastTurnError)
    // The first record alone is 300,000 characters long, so the error is found only if the end of
    // the file is read.
    writeFileSync(path, `${line({ type: 'user', text: 'x'.repeat(300_000) })}${failed('Overloaded')}`)
    expect(tails.read(path)).toBe('Overloaded')
    // The same reader is asked again, so it has to notice that the file grew and not repeat its
    // earlier answer.
    appendFileSync(path, line({ type: 'user' }))
    expect(tails.read(path)).toBeNull()
    rmSync(folder, { recursive: true })
    expect(tails.read(path)).toBeNull()
  })

  test('shows while its agent is in front', () => {
    let now = 1
    let files: string[] = []
    let shellInFront: boolean | null = false
    let lastOutputAt = 0
    let session: object = {}
    const locate = vi.fn(() => files)
    let changed: (key: string) => void = () => {}
    // Just as much of a store as is needed: it keeps the listener, so that the test can announce a
    // change itself, and builds the session anew from the variable at each call.
    const store = {
      on: (_: string, listener: typeof changed) => {
        changed = listener
      },
      get: () => [{ id: 'w', path: '/code', sessions: [{ id: 's', cwd: '', ...session }] }],
    }
    // The method is taken off its object and called alone, so it has to work without being called
    // on the instance.
    const { lastTurnApiError } = new LastTurnApiErrors({
      conversations: new LinkedConversations(store as unknown as RecordStore),
      locate,
      readError: () => 'Overloaded',
      lastOutputAt: () => lastOutputAt,
      isShellInFront: () => shellInFront,
      now: () => now,
    })
    expect(lastTurnApiError('s')).toBeNull()
    expect(locate).not.toHaveBeenCalled()

    session = { cliToolName: 'claude', cliSessionId: 'id' }
    changed('workspaces')
    expect(lastTurnApiError('s')).toBeNull()
    // The search at 1 found no file. It is not repeated 29,999 ms later, at 30,000, but it is
    // after the full 30,000 ms, at 30,001.
    now = 30_000
    expect(lastTurnApiError('s')).toBeNull()
    expect(locate.mock.calls).toEqual([['claude', 'id', '/code']])
    now = 30_001
    expect(lastTurnApiError('s')).toBeNull()
    expect(locate).toHaveBeenCalledTimes(2)

    files = ['transcript']
    // The clock stands still at 30,001, so it is the new output that brings on another search, and
    // this one finds the file.
    lastOutputAt = 30_001
    expect(lastTurnApiError('s')).toBe('Overloaded')
    // The loop assigns the outer variable that isShellInFront reads. Not knowing who is in front
    // hides the error just as a shell does.
    for (shellInFront of [true, null]) expect(lastTurnApiError('s')).toBeNull()
  })
})

test('a Codex works until the last of its sub-agents has finished, also one that failed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'rollouts-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  let now = Date.parse('2026-03-01T12:00:00Z')
  // Appends a record with the present time to the conversation's file. The id serves as the file's
  // name, which is how locate finds it.
  const note = (id: string, payload: object) => {
    const record = { timestamp: new Date(now).toISOString(), type: 'event_msg', payload }
    appendFileSync(join(folder, id), `${JSON.stringify(record)}\n`)
  }
  const noteAgent = (kind: string, agent_thread_id: string) =>
    note('main', { type: 'item_completed', item: { type: 'SubAgentActivity', kind, agent_thread_id } })
  const { areAtWork } = new CodexSubAgents({
    conversations: { of: () => ({ agent: 'codex', id: 'main', folder }) },
    locate: id => [join(folder, id)],
    isInFront: () => true,
    now: () => now,
  })
  note('main', { type: 'task_started' })
  // The main agent's own turn doesn't count as the work of a sub-agent.
  expect(areAtWork('s')).toBe(false)
  // Each sub-agent leaves two traces: a turn started in its own file, and a note of its start in
  // the main conversation.
  for (const id of ['one', 'two']) {
    note(id, { type: 'task_started' })
    noteAgent('started', id)
  }
  note('main', { type: 'task_complete' })
  expect(areAtWork('s')).toBe(true)
  // One is finished, but two still goes on, and a single one at work is enough.
  noteAgent('completed', 'one')
  expect(areAtWork('s')).toBe(true)
  // Nothing is said of it in the main conversation.
  note('two', { type: 'task_complete', error: {} })
  expect(areAtWork('s')).toBe(false)
  // A sub-agent that had finished can be given more to do, and then counts as at work again.
  note('one', { type: 'task_started' })
  noteAgent('interacted', 'one')
  expect(areAtWork('s')).toBe(true)
  // It was killed.
  now += 600_000
  // No end was ever written for it. After 600,000 ms without a new record it is no longer believed
  // to work.
  expect(areAtWork('s')).toBe(false)
})
