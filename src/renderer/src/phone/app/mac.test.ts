import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PhoneMeResponse } from '../../../../shared/phone/api'
import type { PhoneSessionsResponse } from '../../../../shared/phone/sessions'
import { NoAnswer, PhoneApiError } from '../requests/client'
import { onConnectionReturn, tellAnswer } from '../requests/page-return'
import { Mac } from './mac'

const ME = { access: 'full', role: 'drive', via: 'device' } as PhoneMeResponse
const list = (name: string) =>
  ({ sessions: [{ id: name }], sessionFolders: [] }) as unknown as PhoneSessionsResponse

let page: EventTarget & { hidden: boolean }

beforeEach(() => {
  vi.useFakeTimers()
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', new EventTarget())
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
/** One whose sessions have said nothing. */
const macWith = (requests: Partial<ConstructorParameters<typeof Mac>[0]>, inSight?: () => string | null) =>
  new Mac(
    {
      getMe: async () => ME,
      getSessions: async () => list('a'),
      getLastWordsAt: async () => null,
      ...requests,
    },
    inSight,
  )
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('an unreachable Mac is asked again by itself, but not while nobody looks', async () => {
  const getMe = vi.fn().mockRejectedValue(new TypeError('Failed to fetch'))
  const mac = macWith({ getMe, getSessions: async () => list('a') })
  mac.start()
  await pass(0)
  expect(mac.state.getState()).toMatchObject({ me: null, isOffline: true })
  const calls = []
  for (const ms of [1000, 2000, 4000, 5000, 5000]) {
    await pass(ms)
    calls.push(getMe.mock.calls.length)
  }
  expect(calls).toEqual([2, 3, 4, 5, 6])
  page.hidden = true
  await pass(20_000)
  expect(getMe).toHaveBeenCalledTimes(6)
  getMe.mockResolvedValue(ME)
  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
  await pass(0)
  expect(mac.state.getState()).toMatchObject({ me: ME, isOffline: false, sessions: list('a') })
})

test('an older list never takes the place of a newer one', async () => {
  const answers: ((data: PhoneSessionsResponse) => void)[] = []
  const getSessions = () => new Promise<PhoneSessionsResponse>(resolve => answers.push(resolve))
  const mac = macWith({ getSessions })
  mac.start()
  await pass(3000)
  answers[1]!(list('newer'))
  await pass(0)
  answers[0]!(list('older'))
  await pass(0)
  expect(mac.state.getState().sessions).toEqual(list('newer'))
})

test('a list that was asked for before a change doesn’t take that back', async () => {
  let answer = (_data: PhoneSessionsResponse) => {}
  const getSessions = vi.fn().mockResolvedValue(list('a'))
  const mac = macWith({ getSessions })
  mac.start()
  await pass(0)
  getSessions.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  await pass(3000)
  mac.renamed('a', 'New')
  answer(list('a'))
  await pass(0)
  expect(mac.state.getState().sessions!.sessions).toEqual([{ id: 'a', name: 'New' }])
  await pass(3000)
  expect(mac.state.getState().sessions).toEqual(list('a'))
})

test('a reading that fails behind a newer one tells of a connection, not of the Mac', async () => {
  const asked: { resolve(data: PhoneSessionsResponse): void; reject(error: Error): void }[] = []
  const getSessions = () =>
    new Promise<PhoneSessionsResponse>((resolve, reject) => asked.push({ resolve, reject }))
  const mac = macWith({ getSessions })
  mac.start()
  await pass(3000)
  const renewed = vi.fn()
  onConnectionReturn(renewed)
  asked[1]!.resolve(list('newer'))
  await pass(0)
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
  const getSessions = vi.fn<() => Promise<PhoneSessionsResponse>>(slow).mockResolvedValueOnce(list('a'))
  const mac = macWith({ getSessions })
  const isOffline = () => mac.state.getState().isOffline
  mac.start()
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
  await pass(10_000)
  expect(mac.state.getState().me).toEqual({ access: 'none', reason: 'pairing_required' })
  expect(getSessions).toHaveBeenCalledOnce()
})

/** One session on the Mac, and a person who looks at it or not. */
function watched() {
  const there = { state: 'working', doneAt: 0, saidAt: 0, isLineOpen: true }
  let inSight: string | null = null
  const getSessions = async () => {
    const { state, doneAt } = there
    return { ...list('a'), sessions: [{ id: 'a', state, ...(state === 'done' && { doneAt }) }] }
  }
  const getLastWordsAt = vi.fn(async () => {
    if (!there.isLineOpen) throw new NoAnswer()
    return there.saidAt
  })
  const mac = macWith({ getSessions: getSessions as never, getLastWordsAt }, () => inSight)
  return {
    mac,
    getLastWordsAt,
    look: (next: string | null) => {
      inSight = next
    },
    leave: () => {
      inSight = null
      mac.wentOutOfSight('a', 'chat')
    },
    /** What the list then says. */
    list: async (now: Partial<typeof there>) => {
      Object.assign(there, now)
      await mac.readSessions().catch(() => {})
      const row = mac.state.getState().sessions!.sessions[0]!
      return `${row.state}${mac.hasSeenEnd(row) ? ', seen' : ''}`
    },
  }
}

test('a session that finished in sight here is not new, until it has finished again', async () => {
  const { look, list, getLastWordsAt } = watched()
  expect(await list({ state: 'done', doneAt: 1 })).toBe('done')
  page.hidden = true
  look('a')
  expect(await list({})).toBe('done')
  page.hidden = false
  expect(await list({})).toBe('idle, seen')
  look(null)
  expect(await list({})).toBe('idle, seen')
  expect(await list({ state: 'working' })).toBe('working')
  expect(await list({ state: 'done', doneAt: 2 })).toBe('done')
  // It worked while the phone slept.
  look('a')
  expect(await list({})).toBe('idle, seen')
  look(null)
  expect(await list({ doneAt: 3 })).toBe('done')
  expect(getLastWordsAt).not.toHaveBeenCalled()
})

test('the list says at once that an answer is seen which the chat beside it shows', async () => {
  const { mac, look, list } = watched()
  expect(await list({ state: 'done', doneAt: 1 })).toBe('done')
  look('a')
  mac.wordsShown('a', 1)
  expect(mac.state.getState().sessions!.sessions[0]!.state).toBe('idle')
})

test('an answer that was read counts as seen although its agent came to rest later', async () => {
  const { mac, look, leave, list, getLastWordsAt } = watched()
  look('a')
  expect(await list({ state: 'working' })).toBe('working')
  mac.wordsShown('a', 1000)
  leave()
  expect(await list({})).toBe('working')
  // Nobody can tell yet.
  expect(await list({ state: 'done', doneAt: 1200, saidAt: 1002, isLineOpen: false })).toBe('working')
  expect(await list({ isLineOpen: true })).toBe('idle, seen')
  expect(await list({})).toBe('idle, seen')
  expect(getLastWordsAt).toHaveBeenCalledTimes(2)

  // The same where the Mac's own window shows it.
  expect(await list({ state: 'working' })).toBe('working')
  expect(await list({ state: 'idle' })).toBe('idle, seen')

  expect(await list({ state: 'working' })).toBe('working')
  expect(await list({ state: 'done', doneAt: 2200, saidAt: 2000 })).toBe('done')
  expect(await list({})).toBe('done')
  expect(getLastWordsAt).toHaveBeenCalledTimes(4)
})
