/*
 * Checks how `Mac` keeps its state right when answers are late, out of order, missing or
 * contradictory. A fake clock and a stubbed `document` let each test decide when a poll fires and
 * whether somebody looks. The first tests call `start()` and let the polling run. The later ones
 * go through `watched()`, which never starts the `Mac`, so each `list()` is one reading made on
 * demand, mixed with chats read, views left and answers given.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AnswerResult } from '../../../../shared/conversation/chat-result'
import type { PhoneMeResponse } from '../../../../shared/phone/api'
import { NoAnswer, PhoneApiError } from '../requests/client'
import { noteMacClock } from '../requests/mac-clock'
import { onConnectionReturn, tellAnswer } from '../requests/page-return'
import type { ChatReading, InSight } from './known-sessions'
import { Mac } from './mac'

/**
 * Taken from the constructor, as mac.ts doesn't export the interface.
 */
type Requests = ConstructorParameters<typeof Mac>[0]
type List = Awaited<ReturnType<Requests['getSessions']>>

/**
 * Cast from a few fields: `access: 'full'` is what makes `Mac` go on to poll the list.
 */
const ME = { access: 'full', role: 'drive', via: 'device' } as PhoneMeResponse
/**
 * Has no `answeredAt`, which the tests of pure order don't need; `watched()` adds one.
 */
const list = (name: string) => ({ sessions: [{ id: name }], sessionFolders: [] }) as unknown as List

/**
 * `Mac` reads `document.hidden` anew at each poll or retry, so a test can set it midway.
 */
let page: EventTarget & { hidden: boolean }

beforeEach(() => {
  vi.useFakeTimers()
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', new EventTarget())
})
// Most tests leave their `Mac` polling. Timers still pending on the fake clock don't fire once the
// real one is back.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
/** One whose sessions have said nothing. */
const macWith = (requests: Partial<Requests>, inSight?: () => InSight | null) =>
  new Mac(
    {
      getMe: async () => ME,
      getSessions: async () => list('a'),
      getLastWordsAt: async () => null,
      ...requests,
    },
    inSight,
  )
/**
 * Also lets promises settle between timers, so `pass(0)` is enough to deliver answers that are
 * ready.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('an unreachable Mac is asked again by itself, but not while nobody looks', async () => {
  const getMe = vi.fn().mockRejectedValue(new TypeError('Failed to fetch'))
  const mac = macWith({ getMe, getSessions: async () => list('a') })
  mac.start()
  await pass(0)
  expect(mac.state.getState()).toMatchObject({ me: null, isOffline: true })
  const calls = []
  // The first call was made by `start()`, so after the first second there are two. The wait
  // doubles from one second and then stays at five.
  for (const ms of [1000, 2000, 4000, 5000, 5000]) {
    await pass(ms)
    calls.push(getMe.mock.calls.length)
  }
  expect(calls).toEqual([2, 3, 4, 5, 6])
  page.hidden = true
  // The retry timer goes on while hidden, but puts itself off instead of asking.
  await pass(20_000)
  expect(getMe).toHaveBeenCalledTimes(6)
  getMe.mockResolvedValue(ME)
  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
  await pass(0)
  expect(mac.state.getState()).toMatchObject({ me: ME, isOffline: false, sessions: list('a') })
})

test('an older list never takes the place of a newer one', async () => {
  const answers: ((data: List) => void)[] = []
  const getSessions = () => new Promise<List>(resolve => answers.push(resolve))
  const mac = macWith({ getSessions })
  mac.start()
  // `start()` asks for the first list, and the poll three seconds later for the second. Both are
  // open now, and the second is answered first.
  await pass(3000)
  answers[1]!(list('newer'))
  await pass(0)
  answers[0]!(list('older'))
  await pass(0)
  expect(mac.state.getState().sessions).toEqual(list('newer'))
})

test('a list that was asked for before a change doesn’t take that back', async () => {
  let answer = (_data: List) => {}
  const getSessions = vi.fn().mockResolvedValue(list('a'))
  const mac = macWith({ getSessions })
  mac.start()
  await pass(0)
  getSessions.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  // Reading 2 is sent here. The rename takes number 3, so the answer to 2 is dropped; the poll
  // after that is number 4 and counts again, even though it has the old name.
  await pass(3000)
  mac.renamed('a', 'New')
  answer(list('a'))
  await pass(0)
  expect(mac.state.getState().sessions!.sessions).toEqual([{ id: 'a', name: 'New' }])
  await pass(3000)
  expect(mac.state.getState().sessions).toEqual(list('a'))
})

test('a reading that fails behind a newer one tells of a connection, not of the Mac', async () => {
  const asked: { resolve(data: List): void; reject(error: Error): void }[] = []
  const getSessions = () => new Promise<List>((resolve, reject) => asked.push({ resolve, reject }))
  const mac = macWith({ getSessions })
  mac.start()
  await pass(3000)
  const renewed = vi.fn()
  onConnectionReturn(renewed)
  asked[1]!.resolve(list('newer'))
  await pass(0)
  // Reading 1 fails after reading 2 is on screen, so the Mac is evidently reachable. Listeners are
  // told that the connection is back, and `isOffline` stays false.
  asked[0]!.reject(new NoAnswer())
  await pass(0)
  expect(mac.state.getState().isOffline).toBe(false)
  expect(renewed).toHaveBeenCalledOnce()
})

test('a slow list is no broken line while the Mac answers others', async () => {
  const slow = () =>
    new Promise<never>((_, reject) => {
      setTimeout(reject, 9000, new NoAnswer())
    })
  const getSessions = vi.fn<() => Promise<List>>(slow).mockResolvedValueOnce(list('a'))
  const mac = macWith({ getSessions })
  const isOffline = () => mac.state.getState().isOffline
  mac.start()
  // The slow reading begins at 3000 and fails at 12,000. An answer at 4000 lies in between, so
  // that failure doesn't count. The next one begins at 6000 and fails at 15,000 with no answer
  // since, which makes it offline.
  await pass(4000)
  tellAnswer()
  await pass(8500)
  expect(isOffline()).toBe(false)
  await pass(3000)
  expect(isOffline()).toBe(true)
  tellAnswer()
  expect(isOffline()).toBe(false)
  mac.stop()
})

test('a phone that was disconnected learns why', async () => {
  const getMe = vi
    .fn()
    .mockResolvedValueOnce(ME)
    .mockResolvedValue({ access: 'none', reason: 'pairing_required' })
  const getSessions = vi.fn().mockRejectedValue(new PhoneApiError(401, 'revoked', 'Disconnected.'))
  const mac = macWith({ getMe, getSessions })
  mac.start()
  // The 401 makes `Mac` ask `getMe` again, which also stops the poll timer. As that was answered,
  // nothing is retried, and ten seconds later the list has still been asked for just once.
  await pass(10_000)
  expect(mac.state.getState().me).toEqual({ access: 'none', reason: 'pairing_required' })
  expect(getSessions).toHaveBeenCalledOnce()
})

/** One session on the Mac, and a person who looks at it or not. */
function watched() {
  // What the Mac would say now. Tests change it through `list()`, and the values stay for later
  // calls.
  const there = { state: 'working', question: '', doneAt: 0, saidAt: 0, answeredAt: 10_000, isLineOpen: true }
  let inSight: InSight | null = null
  const getSessions = async () => {
    const { state, question, doneAt, answeredAt } = there
    // An empty question is left out, and `doneAt` is there only for a session that is done.
    const row = { id: 'a', agent: 'claude', state, ...(question && { question }) }
    return { ...list('a'), sessions: [{ ...row, ...(state === 'done' && { doneAt }) }], answeredAt }
  }
  const getLastWordsAt = vi.fn(async () => {
    if (!there.isLineOpen) throw new NoAnswer()
    return there.saidAt
  })
  const mac = macWith({ getSessions: getSessions as never, getLastWordsAt }, () => inSight)
  // `inSight` is changed before `Mac` is told, because `Mac` reads the present view through the
  // callback and is handed only the one that was left.
  const look = (next: InSight | null) => {
    const left = inSight
    inSight = next
    mac.sightChanged(left)
  }
  const row = () => mac.state.getState().sessions!.sessions[0]!
  return {
    getLastWordsAt,
    row,
    look: (view: InSight['view']) => look({ sessionId: 'a', view }),
    leave: () => {
      look(null)
      mac.chatClosed()
    },
    read: (reading: Partial<ChatReading>) =>
      mac.chatRead('a', { state: 'idle', saidAt: null, readAt: 0, ...reading }),
    answering: (answer: Promise<AnswerResult>) => mac.answering('a', answer),
    /** What the list then says. */
    list: async (now: Partial<typeof there>) => {
      Object.assign(there, now)
      // A failed reading is ignored and the row stays as it was. The extra pass lets a question
      // about the last words settle before the row is read.
      await mac.readSessions().catch(() => {})
      await pass(0)
      return `${row().state}${mac.hasSeenEnd(row()) ? ', seen' : ''}`
    },
  }
}

test('a session that finished in sight here is not new, until it has finished again', async () => {
  const { look, leave, list, getLastWordsAt } = watched()
  expect(await list({ state: 'done', doneAt: 1 })).toBe('done')
  page.hidden = true
  look('terminal')
  // A terminal on a hidden page is seen by nobody, so the end stays new until the page shows
  // again.
  expect(await list({})).toBe('done')
  page.hidden = false
  expect(await list({})).toBe('idle, seen')
  expect(await list({ state: 'working' })).toBe('working')
  expect(await list({ state: 'done', doneAt: 2 })).toBe('idle, seen')
  leave()
  expect(await list({})).toBe('idle, seen')
  expect(await list({ doneAt: 3 })).toBe('done')
  expect(getLastWordsAt).not.toHaveBeenCalled()
})

test('an answer that was read counts as seen although its agent came to rest later', async () => {
  const { look, leave, read, list, getLastWordsAt } = watched()
  look('chat')
  expect(await list({ state: 'working' })).toBe('working')
  read({ state: 'working', saidAt: 1000 })
  leave()
  expect(await list({})).toBe('working')
  // Nobody can tell yet.
  expect(await list({ state: 'done', doneAt: 1200, saidAt: 1002, isLineOpen: false })).toBe('working')
  // The chat was read up to 1000 and the last words are from 1002, which still counts as the same
  // answer. The failed first attempt and this one make two calls; once settled, the end isn't
  // asked about again.
  expect(await list({ isLineOpen: true })).toBe('idle, seen')
  expect(await list({})).toBe('idle, seen')
  expect(getLastWordsAt).toHaveBeenCalledTimes(2)

  // The same where the Mac's own window shows it.
  expect(await list({ state: 'working' })).toBe('working')
  expect(await list({ state: 'idle' })).toBe('idle, seen')

  expect(await list({ state: 'working' })).toBe('working')
  // Words from 2000 are well past what was read at 1000, so this end is new.
  expect(await list({ state: 'done', doneAt: 2200, saidAt: 2000 })).toBe('done')
  expect(await list({})).toBe('done')
  expect(getLastWordsAt).toHaveBeenCalledTimes(4)
})

test('an end is new until the chat that tells of it was read', async () => {
  const { look, leave, read, list, row } = watched()
  expect(await list({ state: 'done', doneAt: 5000 })).toBe('done')
  look('chat')
  // Having the chat open isn't enough: the end at 5000 is seen only when a reading from 6000 has
  // arrived.
  expect(await list({})).toBe('done')
  leave()
  expect(await list({})).toBe('done')
  look('chat')
  read({ readAt: 6000 })
  expect(row().state).toBe('idle')
})

test.each<[AnswerResult, string]>([
  [{ status: 'answered' }, 'working'],
  [{ status: 'rejected', reason: 'prompt_changed', message: '' }, 'waiting'],
])('who has answered and gone on is not called back before the answer is %j', async (result, afterwards) => {
  const { look, leave, read, list, row, answering } = watched()
  // An accepted answer is dated by `macTime`. Were that null, it would count as 0, just like a
  // rejected one.
  noteMacClock(Date.now(), Date.now())
  const question = { state: 'waiting', question: 'Go?' } as const
  await list(question)
  look('chat')
  read({ ...question, readAt: 10_000 })
  let arrive = (_: AnswerResult) => {}
  answering(
    new Promise(resolve => {
      arrive = resolve
    }),
  )
  // Until the answer's fate is known it outranks every list, so the row loses its question at
  // once.
  expect(row()).toEqual({ id: 'a', agent: 'claude', state: 'working' })
  // The Mac has it, and the line hasn't told that yet.
  expect(await list({ state: 'working', question: '', answeredAt: 10_100 })).toBe('working')
  leave()
  expect(await list(question)).toBe('working')
  arrive(result)
  await pass(0)
  expect(row().state).toBe(afterwards)
  // A list from two seconds after the answer is believed again, so a question in it is a new one,
  // whichever way the answer went.
  expect(await list({ answeredAt: Date.now() + 2000 })).toBe('waiting')
})

// The chat is read at 1000 in each case. A list from 1400 still loses to it, since the list lags
// behind, while one from 1600 wins. 'exited' and 'error' win even from an older list.
test.each<[string, Partial<ChatReading>, object, string]>([
  ['a chat that is newer', { state: 'waiting' }, { state: 'working', answeredAt: 900 }, 'waiting'],
  ['a chat that the list can’t know of yet', {}, { state: 'working', answeredAt: 1400 }, 'idle'],
  ['a list that is newer', {}, { state: 'waiting', question: 'Go?', answeredAt: 1600 }, 'waiting Go?'],
  [
    'the next question, which the list has not heard',
    { state: 'waiting', question: 'Which pages?' },
    { state: 'waiting', question: 'Which colour?', answeredAt: 900 },
    'waiting',
  ],
  [
    'the same question in other words',
    { state: 'waiting', question: 'May I?' },
    { state: 'waiting', question: 'May I? Reason: tests', answeredAt: 900 },
    'waiting May I? Reason: tests',
  ],
  ['what has ended', { state: 'working' }, { state: 'exited', answeredAt: 900 }, 'exited'],
  ['an error', {}, { state: 'error', answeredAt: 900 }, 'error'],
])('a row says what is newest: %s', async (_, reading, listed, says) => {
  const { look, read, list, row } = watched()
  await list(listed)
  look('chat')
  read({ readAt: 1000, ...reading })
  // A missing question is filtered out, so plain 'waiting' also proves that the list's outdated
  // question isn't shown.
  expect([row().state, row().question].filter(Boolean).join(' ')).toBe(says)
})
