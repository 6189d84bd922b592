/*
 * Runs the queue against an in-memory storage, a clock set by hand and an adapter whose answers
 * each test chooses. Pages opened from one `setUp` share all three and the lock, as tabs of one
 * browser would. The tests then compare what was sent, what is still stored and what a page says
 * of the outcome. Time moves only when a test moves it, so waits can be checked to the
 * millisecond.
 */
import { expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { createLock } from '../lock'
import type { FeedbackReport } from '../report/report'
import { memoryStorage } from '../storage'
import { FeedbackQueue, type SubmitResult } from './feedback-queue'

const DELIVERED: SubmitResult = { ok: true, id: 'server', retryable: false, retryAfterMs: null }
const REFUSED: SubmitResult = { ...DELIVERED, ok: false, id: null }
const BUSY: SubmitResult = { ...REFUSED, retryable: true }
const DAY_MS = 24 * 60 * 60 * 1000

/**
 * The queue itself looks only at the id and the screenshot, so the cast leaves out the rest of a
 * report.
 */
const report = (id: string, pictureLength = 0) =>
  ({
    clientSubmissionId: id,
    comment: id,
    screenshot: pictureLength ? { base64: 'x'.repeat(pictureLength), contentType: 'image/jpeg' } : null,
  }) as FeedbackReport

/** One storage with any number of pages over it. */
function setUp(room = Infinity, lock = createLock()) {
  // Made once per `setUp`, outside `openPage`, so that a second page finds what the first one
  // stored.
  const area = memoryStorage()
  const clock = { now: 1_000_000 }
  const sent: string[] = []
  // Looked up at each attempt, so a test can change an answer between two of them. An id without
  // one is delivered.
  const answers: Record<string, SubmitResult | Promise<SubmitResult> | undefined> = {}
  const warn = vi.fn()
  const openPage = () =>
    new FeedbackQueue({
      storage: {
        get: async key => area.getItem(key),
        set: async (key, value) => {
          // Counts the length of one value, not the sum of all: the queue and the outcomes each
          // have this much room.
          if (value.length > room) throw new Error('full')
          area.setItem(key, value)
        },
        remove: async key => area.removeItem(key),
      },
      adapter: {
        submit: async ({ clientSubmissionId, screenshot }) => {
          sent.push(clientSubmissionId + (screenshot ? '+picture' : ''))
          return answers[clientSubmissionId] ?? DELIVERED
        },
      },
      lock,
      warn,
      now: () => clock.now,
    })
  // Reads the storage itself, past the queue, so that looking neither takes the lock nor drops
  // what has expired.
  const stored = () =>
    (JSON.parse(area.getItem('tellwick:queue') ?? '[]') as { report: FeedbackReport }[]).map(
      entry => entry.report.clientSubmissionId,
    )
  return { area, clock, sent, answers, warn, openPage, stored }
}

test.each([
  ['accepts', DELIVERED, { delivered: true, id: 'server', queued: false }, 'idle'],
  ['refuses', REFUSED, { delivered: false, id: null, queued: false }, 'idle'],
  ['has no time for', BUSY, { delivered: false, id: null, queued: true }, 'pending'],
])('tells what became of a report that the service %s', async (_, answer, outcome, state) => {
  const { answers, openPage } = setUp()
  answers['a'] = answer
  const page = openPage()
  expect(await page.submit(report('a'))).toEqual(outcome)
  expect(page.getStatus().state).toBe(state)
})

test('sends one report after the other with a lock that begins at once', async () => {
  // This lock runs its task within the call. If the task cleared `scheduled` before `flush`
  // assigned it, a finished promise would stay there and the second report would never be sent.
  const { openPage } = setUp(Infinity, (_, task) => task())
  const page = openPage()
  for (const id of ['a', 'b']) expect((await page.submit(report(id))).delivered).toBe(true)
})

test('a report is stored while others are on their way, and arrives through whichever page is left', async () => {
  const { answers, sent, openPage, stored } = setUp()
  // Replaced by the promise's own `resolve`, so that the test decides when the first attempt ends.
  let answer = (_: SubmitResult) => {}
  answers['slow'] = new Promise(resolve => {
    answer = resolve
  })
  const [one, other] = [openPage(), openPage()]
  const slow = one.submit(report('slow'))
  // The sending lock is held from here until `answer` is called, so both reports that follow are
  // stored during an attempt.
  await eventually(() => expect(sent).toEqual(['slow']))
  const next = other.submit(report('next'))
  const third = one.submit(report('third'))
  await eventually(() => expect(stored()).toEqual(['slow', 'next', 'third']))
  answer(DELIVERED)
  expect(await Promise.all([slow, next, third])).toEqual([
    { delivered: true, id: 'server', queued: false },
    { delivered: true, id: 'server', queued: false },
    { delivered: true, id: 'server', queued: false },
  ])
  // Sorted, since the order of the later two doesn't matter. What matters is that each went out
  // once, though both pages looked for it.
  expect(sent.toSorted()).toEqual(['next', 'slow', 'third'])
  expect(stored()).toEqual([])
  // Also a page that opens later can say what became of it.
  const later = openPage()
  // `getOutcome` only reads memory, and a new page fills that from the storage with its first
  // look.
  await later.flush()
  expect(later.getOutcome('next')).toEqual({ delivered: true, id: 'server' })
})

test('waits longer after each failure, and no less than the service asks for', async () => {
  const { answers, clock, sent, openPage } = setUp()
  answers['a'] = BUSY
  const page = openPage()
  await page.submit(report('a'))
  // The wait doubles from 5 seconds with each failure. After the seventh it would be 320, which
  // the limit of five minutes cuts to 300.
  for (const seconds of [5, 10, 20, 40, 80, 160, 300, 300]) {
    const before = sent.length
    // One millisecond short of the time nothing may go; at the exact time it must.
    clock.now += seconds * 1000 - 1
    await page.flush()
    expect(sent.length).toBe(before)
    clock.now += 1
    await page.flush()
    expect(sent.length).toBe(before + 1)
  }
  answers['a'] = { ...BUSY, rateLimited: true, retryAfterMs: 3_600_000 }
  // The last failure was an ordinary one, so this clears its wait and sends at once. The answer
  // now asks for an hour, which is more than the least wait of ten minutes for a rate limit.
  await page.retryNow()
  const before = sent.length
  clock.now += 3_599_999
  // Asking by hand doesn't shorten a wait that a rate limit has set.
  await page.retryNow()
  expect(sent.length).toBe(before)
  clock.now += 1
  await page.flush()
  expect(sent.length).toBe(before + 1)
})

test('one that fails doesn’t hold up the others, and an adapter that throws counts as a failure', async () => {
  const { answers, sent, openPage, stored } = setUp()
  // The rejection is turned into a failure that can be retried, which is why this report is still
  // stored at the end.
  answers['a'] = Promise.reject(new Error('broken'))
  const page = openPage()
  await Promise.all(['a', 'b', 'c'].map(id => page.submit(report(id))))
  expect(new Set(sent)).toEqual(new Set(['a', 'b', 'c']))
  expect(stored()).toEqual(['a'])
})

test('what the limits drop has not been delivered', async () => {
  const { answers, clock, openPage, stored } = setUp()
  const page = openPage()
  // That is 51 reports for 50 places: storing the last one pushes out number 0, while number 1
  // still waits and has no outcome.
  for (let index = 0; index <= 50; index++) {
    answers[index] = BUSY
    await page.submit(report(String(index)))
  }
  expect(stored()).toHaveLength(50)
  expect(page.getOutcome('0')).toEqual({ delivered: false, id: null })
  expect(page.getOutcome('1')).toBeNull()
  // At exactly seven days a report is still kept; it expires one millisecond later. All were
  // stored at the same time, so they go together.
  clock.now += 7 * DAY_MS
  await page.flush()
  expect(stored()).toHaveLength(50)
  clock.now += 1
  await page.flush()
  expect(stored()).toEqual([])
  expect(page.getOutcome('1')).toEqual({ delivered: false, id: null })
})

test('in a full storage, all pictures go before the first report', async () => {
  // Two pictures of 400 characters don't fit into 900 with the text around them. Storing the
  // second report takes the picture from the first, which had already been sent with it.
  const { answers, sent, openPage, stored } = setUp(900)
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f', 'g']) answers[id] = BUSY
  const page = openPage()
  await page.submit(report('a', 400))
  await page.submit(report('b', 400))
  expect(stored()).toEqual(['a', 'b'])
  expect(sent).toEqual(['a+picture', 'b+picture'])
  // Even without pictures, seven reports are too long for the room, so the oldest goes and the
  // newest stays.
  for (const id of ['c', 'd', 'e', 'f', 'g']) await page.submit(report(id))
  expect(stored().at(-1)).toBe('g')
  expect(stored()).not.toContain('a')
  expect(page.getOutcome('a')).toEqual({ delivered: false, id: null })
})

test('damaged storage begins anew, and what can be used of it stays', async () => {
  const { area, sent, warn, openPage } = setUp()
  area.setItem('tellwick:queue', '{')
  await openPage().flush()
  expect(warn).toHaveBeenCalledWith('tellwick: 큐가 손상돼 초기화했다')
  // The first two have no id to go by and are left out. The third lacks its attempts and times;
  // these are filled in so that it is due at once.
  area.setItem('tellwick:queue', JSON.stringify([null, { report: 7 }, { report: report('a') }]))
  await openPage().flush()
  expect(sent).toEqual(['a'])
})
