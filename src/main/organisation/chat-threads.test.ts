import { expect, test, vi } from 'vitest'
import type { SessionRelation } from '../../shared/organisation/relations'
import { allChatThreads, chatThreadParentIds, chatThreadsFor, pollChatThreadChanges } from './chat-threads'
import { ReplyCounter } from './reply-counter'
import { ThreadWatch } from './thread-watch'

const thread = (from: string, to: string, at: number): SessionRelation => ({
  from,
  to,
  kind: 'opened',
  at,
  anchor: { turnTs: 't', turnIndex: 3 },
})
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
const output: Record<string, number> = { asks: 5000, works: 5000 }
const screen = {
  hasExited: (id: string) => id === 'ended',
  screenStatus: (id: string) => ({ busy: id !== 'asks', question: id === 'asks' ? 'Go on?' : null }),
  lastOutputAt: (id: string) => output[id] ?? 0,
}
const parents = chatThreadParentIds(relations)
const sources = { relations: vi.fn(() => relations), sessions: () => sessions, screen }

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

test('notices what people would see, and reads nothing without threads', () => {
  const poll = (previous: ReadonlyMap<string, string>, all?: string) =>
    pollChatThreadChanges(['a', 'b', 'x'], parents, previous, sources, { previous: all ?? null })
  const first = poll(new Map())
  expect(first).toMatchObject({ changed: ['a', 'b', 'x'], all: { changed: true } })
  output['works'] = 5001
  expect(poll(first.snapshots, first.all!.snapshot)).toMatchObject({ changed: [], all: { changed: false } })
  output['works'] = 31_000
  expect(poll(first.snapshots, first.all!.snapshot)).toMatchObject({ changed: ['a'], all: { changed: true } })

  sources.relations.mockClear()
  pollChatThreadChanges(['x'], parents, new Map(), sources)
  expect(sources.relations).not.toHaveBeenCalled()
})

test('tells of changes for as long as a page wants to hear of them', () => {
  vi.useFakeTimers()
  const changed = vi.fn()
  const sources = { relations: () => relations, sessions: () => sessions, screen }
  const watch = new ThreadWatch(() => chatThreadParentIds(relations), sources, changed)
  const changesIn = (ms: number) => {
    changed.mockClear()
    output['asks'] = (output['asks'] ?? 0) + 30_000
    vi.advanceTimersByTime(ms)
    return changed.mock.calls.length
  }
  watch.subscribe(1)
  watch.subscribe(1)
  watch.subscribe(2)
  expect(changesIn(3000)).toBe(1)
  watch.unsubscribe(1)
  watch.forgetPage(2)
  expect(changesIn(3000)).toBe(1)
  watch.unsubscribe(1)
  expect(changesIn(3000)).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('reads a quiet thread’s replies once, and at most five hundred stay known', () => {
  const read = vi.fn(() => 4)
  let now = 10_000
  const counter = new ReplyCounter(read, () => now)
  const reads = (...args: Parameters<ReplyCounter['count']>) => {
    read.mockClear()
    expect(counter.count(...args)).toBe(4)
    return read.mock.calls.length
  }
  expect(reads('a', 1, 9000)).toBe(1)
  expect(reads('a', 1, 9000)).toBe(1)
  now = 14_000
  expect(reads('a', 1, 9000)).toBe(0)
  expect(reads('a', 2, 9000)).toBe(1)
  for (let child = 1; child < 500; child++) counter.count(`${child}`, 1, 0)
  expect(reads('a', 2, 9000)).toBe(0)
  counter.count('one more', 1, 0)
  expect(reads('a', 2, 9000)).toBe(1)
})
