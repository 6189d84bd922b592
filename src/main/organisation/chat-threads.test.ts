/*
 * Checks the lists of reply threads, from a single reading of them up to the watching that tells
 * pages about changes. The tests share one set of relations, sessions and a stub screen, and the
 * stub reads the mutable `output` record, so a test makes a thread lively by raising its number
 * there. These numbers stay raised for the tests that follow, which is why later tests compare
 * changes and not absolute times. Tests of watching run on fake timers and hand the real ones back
 * at their end.
 */
import { expect, test, vi } from 'vitest'
import type { SessionRelation } from '../../shared/organisation/relations'
import { allChatThreads, chatThreadParentIds, chatThreadsFor, pollChatThreadChanges } from './chat-threads'
import { ReplyCounter } from './reply-counter'
import { ThreadLists } from './thread-lists'
import { ThreadWatch } from './thread-watch'

const thread = (from: string, to: string, at: number): SessionRelation => ({
  from,
  to,
  kind: 'opened',
  at,
  anchor: { turnTs: 't', turnIndex: 3 },
})
/**
 * Two of these never show up in a list: `gone` has no session, and `plain` has no anchor and so is
 * no reply thread.
 */
const relations = [
  thread('a', 'asks', 1),
  thread('a', 'works', 2),
  thread('a', 'ended', 9000),
  thread('b', 'silent', 3),
  thread('a', 'gone', 1),
  { ...thread('a', 'plain', 1), anchor: undefined },
]
const sessions = ['a', 'b', 'asks', 'works', 'ended', 'silent', 'plain'].map(id => ({
  id,
  name: id,
  workspaceName: 'W',
}))
/**
 * `ended` and `silent` have no output, so the time of their fork stands in as their last activity.
 */
const output: Record<string, number> = { asks: 5000, works: 5000 }
const activities: Record<string, 'waiting' | 'error'> = { asks: 'waiting', ended: 'error' }
const screen = {
  activity: (id: string) => activities[id] ?? 'working',
  lastOutputAt: (id: string) => output[id] ?? 0,
}
const parents = chatThreadParentIds(relations)
const sources = { relations: vi.fn(() => relations), sessions: () => sessions, screen }

// `ended` leads with its fork at 9000. `asks` and `works` tie at 5000, so their ids decide. The
// activity `error` is shown as `idle`.
test('lists the threads of a session and of all, the liveliest first', () => {
  const rows = chatThreadsFor('a', relations, sessions, screen)
  expect(rows.map(({ childId, status }) => `${childId} ${status}`)).toEqual([
    'ended idle',
    'asks waiting',
    'works working',
  ])
  expect(rows[0]).toEqual({
    childId: 'ended',
    name: 'ended',
    turnTs: 't',
    turnIndex: 3,
    forkedAt: 9000,
    status: 'idle',
    lastActivityAt: 9000,
  })
  const all = allChatThreads(parents, sources)
  expect(all.map(({ childId }) => childId)).toEqual(['ended', 'asks', 'works', 'silent'])
  expect(all.at(-1)).toMatchObject({ parentId: 'b', parentName: 'b', workspaceName: 'W' })
})

// Activity counts in steps of 30 000 ms. From 5000 to 5001 the step stays 0 and nothing changes,
// while 31 000 falls into step 1. Then `a` and the list of all differ, but `b`, whose thread
// stayed quiet, does not.
test('notices what people would see, and reads nothing without threads', () => {
  const poll = (previous: ReadonlyMap<string, string>, all?: string) =>
    pollChatThreadChanges(['a', 'b', 'x'], parents, previous, sources, { previous: all ?? null })
  const first = poll(new Map())
  // With no earlier snapshot even `x`, which has no threads, counts as changed: its empty list
  // differs from nothing at all.
  expect(first).toMatchObject({ changed: ['a', 'b', 'x'], all: { changed: true } })
  output['works'] = 5001
  expect(poll(first.snapshots, first.all!.snapshot)).toMatchObject({ changed: [], all: { changed: false } })
  output['works'] = 31_000
  expect(poll(first.snapshots, first.all!.snapshot)).toMatchObject({ changed: ['a'], all: { changed: true } })

  // `x` is no parent and the list of all isn't asked for, so the poll has no reason to read
  // relations.
  sources.relations.mockClear()
  pollChatThreadChanges(['x'], parents, new Map(), sources)
  expect(sources.relations).not.toHaveBeenCalled()
})

test('tells of changes for as long as somebody shows the threads', async () => {
  vi.useFakeTimers()
  const heard: string[] = []
  const lists = new ThreadLists(sources, { threadReplies: async () => 1, replyQuote: async () => '' })
  const watch = new ThreadWatch({
    lists,
    onThreadsChanged: (sessionId, page) => heard.push(`${page} ${sessionId}`),
    onListChanged: page => heard.push(`${page} all`),
  })
  const changesIn = async (ms: number, changes = true) => {
    // Emptied in place, because the callbacks above push to this same array. What the test expects
    // must therefore arrive within the time advanced below.
    heard.length = 0
    // Exactly one activity step more, so the snapshot differs wherever in a step the number stood
    // before.
    if (changes) output['asks'] = (output['asks'] ?? 0) + 30_000
    await vi.advanceTimersByTimeAsync(ms)
    return heard.toSorted()
  }
  watch.watch(1, 'a')
  // The same page watches twice on purpose: it takes two calls of `unwatch` until it hears nothing
  // more.
  watch.watch(1, 'a')
  watch.watchList(2)
  expect(await changesIn(0, false)).toEqual(['1 a', '2 all'])
  expect(await changesIn(3000, false)).toEqual([])
  // Another page reads the threads itself.
  watch.watch(3, 'a')
  expect(await changesIn(0, false)).toEqual([])
  expect(await changesIn(3000)).toEqual(['1 a', '2 all', '3 a'])
  // One of the two watches of page 1 is left, so it still hears of the change below, while pages 2
  // and 3 are forgotten as a whole.
  watch.unwatch(1, 'a')
  watch.forgetPage(2)
  watch.forgetPage(3)
  expect(await changesIn(3000)).toEqual(['1 a'])
  // A count of timers would tell of other tests' programs, too, which may end only now.
  const isAtRest = async () => {
    // At rest means that a change and 3000 ms of time lead to no reading of the relations.
    sources.relations.mockClear()
    await changesIn(3000)
    return sources.relations.mock.calls.length === 0
  }
  watch.unwatch(1, 'a')
  // One `unwatch` more than there were watches, which must do no harm.
  watch.unwatch(1, 'a')
  expect(await isAtRest()).toBe(true)

  // A listener without a page keeps the watching alive just as a page does, until the function it
  // got back is called.
  const stop = watch.listen('a', () => heard.push('phone'))
  expect(await changesIn(3000)).toContain('phone')
  expect(await isAtRest()).toBe(false)
  stop()
  expect(await isAtRest()).toBe(true)
  vi.useRealTimers()
})

test('looks at threads one time after the other, and goes on after a failure', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Counts the looks under way. Each takes 2500 ms, so a second one that started on a fixed beat
  // without waiting would find it at 1 already. It is lowered before the error is thrown, or the
  // next look would seem to overlap.
  let looks = 0
  const changes = vi.fn(async () => {
    looks++
    expect(looks).toBe(1)
    await new Promise(resolve => setTimeout(resolve, 2500))
    looks--
    throw new Error('unreadable')
  })
  const nothing = () => {}
  const watch = new ThreadWatch({ lists: { changes }, onThreadsChanged: nothing, onListChanged: nothing })
  watch.watch(1, 'a')
  watch.watch(2, 'a')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(changes.mock.calls.length).toBeGreaterThan(2)
  watch.stop()
  vi.useRealTimers()
})

test('reads a quiet thread’s replies once, and at most five hundred stay known', async () => {
  const read = vi.fn(async () => 4)
  let now = 10_000
  const counter = new ReplyCounter(read, () => now)
  const reads = async (...[child, forkedAt, at]: Parameters<ReplyCounter['update']>) => {
    // Cleared first, so that the answer is the number of reads that this single update caused.
    read.mockClear()
    await counter.update(child, forkedAt, at)
    expect(counter.known(child, forkedAt)).toBe(4)
    return read.mock.calls.length
  }
  // At 10 000 the last output is 1000 ms old and each update reads again. At 14 000 it is 5000 ms
  // old, and the known count is enough. Another time of the fork asks for a count of its own.
  expect(await reads('a', 1, 9000)).toBe(1)
  expect(await reads('a', 1, 9000)).toBe(1)
  now = 14_000
  expect(await reads('a', 1, 9000)).toBe(0)
  expect(await reads('a', 2, 9000)).toBe(1)
  // These 499 children and `a` make five hundred. The update after them reads nothing and doesn't
  // renew the place of `a`, so one more child pushes it out.
  for (let child = 1; child < 500; child++) await counter.update(`${child}`, 1, 0)
  expect(await reads('a', 2, 9000)).toBe(0)
  await counter.update('one more', 1, 0)
  expect(counter.known('a', 2)).toBeUndefined()
})

test('quotes the answers of threads, once they can be read', async () => {
  const replyQuote = vi.fn(async () => '')
  const lists = new ThreadLists(sources, { threadReplies: async () => 2, replyQuote })
  const quotes = async (...args: Parameters<ThreadLists['all']>) =>
    (await lists.all(...args)).map(({ quote, replies }) => `${quote} ${replies}`)
  expect(await quotes(false)).toEqual(Array(4).fill(' 2'))
  expect(replyQuote).not.toHaveBeenCalled()
  // An empty quote isn't kept: the next call asks again and gets `Done`. From then on the quote is
  // known and isn't read any more.
  expect(await quotes(true)).toEqual(Array(4).fill(' 2'))
  replyQuote.mockResolvedValue('Done')
  expect(await quotes(true)).toEqual(Array(4).fill('Done 2'))
  replyQuote.mockClear()
  await quotes(true)
  expect(replyQuote).not.toHaveBeenCalled()
})
