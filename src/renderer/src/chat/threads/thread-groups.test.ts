/*
 * Pins down which threads an answer gets, which lists survive a regrouping, and what the chip
 * says. The threads come from one factory and are idle, last active at `NOW` and from the turn 't'
 * unless a test says otherwise.
 */
import { expect, test } from 'vitest'
import type { ChatThread } from '../../../../shared/conversation/threads'
import { groupThreadsByTurn, threadChipLabel, threadsForTurn } from './thread-groups'

const NOW = 1e12

const thread = (childId: string, more: Partial<ChatThread> = {}): ChatThread => ({
  childId,
  name: childId,
  turnTs: 't',
  forkedAt: 0,
  status: 'idle',
  lastActivityAt: NOW,
  ...more,
})

test('each answer finds its own threads, and older ones those that began with it', () => {
  const threads = [
    thread('a', { turnIndex: 3 }),
    thread('b'),
    thread('c', { turnIndex: 5 }),
    thread('d', { turnTs: 'u' }),
  ]
  const groups = groupThreadsByTurn(threads, [])
  const idsOf = (ts: string, place: number) =>
    threadsForTurn(groups, ts, place)?.map(({ childId }) => childId)
  // 'b' has no `turnIndex`, so it joins the lists of both place 3 and place 5. No thread names
  // place 9, which therefore gets 'b' alone.
  expect(idsOf('t', 3)).toEqual(['a', 'b'])
  expect(idsOf('t', 5)).toEqual(['b', 'c'])
  expect(idsOf('t', 9)).toEqual(['b'])
  expect(idsOf('u', 9)).toEqual(['d'])
  expect(idsOf('v', 3)).toBeUndefined()

  // All threads are new objects here, yet only 'a' differs in a value. So the list for place 5,
  // with 'b' and 'c', must remain the very same array, and the one for place 3 must not.
  const next = groupThreadsByTurn(
    [{ ...threads[0]!, replies: 1 }, ...threads.slice(1).map(one => ({ ...one }))],
    groups,
  )
  expect(threadsForTurn(next, 't', 5)).toBe(threadsForTurn(groups, 't', 5))
  expect(threadsForTurn(next, 't', 3)).not.toBe(threadsForTurn(groups, 't', 3))
})

test.each([
  [[{}], '1 thread · just now · idle'],
  [[{ replies: 0 }], 'No replies yet · just now · idle'],
  [[{ replies: 1, lastActivityAt: NOW - 90_000, status: 'working' as const }], '1 reply · 1m ago · working'],
  [
    [
      { replies: 1, lastActivityAt: NOW - 7_200_000, status: 'working' as const },
      { replies: 3, lastActivityAt: NOW - 90_000_000, status: 'waiting' as const },
      { lastActivityAt: 0 },
    ],
    '3 threads · 4 replies · 2h ago · waiting for you · working',
  ],
])('%j', (threads, label) => {
  // In the last case the known counts 1 and 3 make 4 replies, the thread without a count adds
  // nothing, and the latest activity, 7,200,000 ms back, gives the 2 hours.
  expect(
    threadChipLabel(
      threads.map((more, index) => thread(String(index), more)),
      NOW,
    ).join(' · '),
  ).toBe(label)
})
