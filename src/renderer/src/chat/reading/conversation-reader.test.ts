/*
 * Drives a `ConversationReader` by hand: `start` collects its pending reads and its listeners,
 * `notice` reports a change, and `answer` resolves the newest read and waits until its revision is
 * shown. The tests count the reads to see which notices start one.
 */
import { expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { ConversationReader } from './conversation-reader'

/** A transport whose reads are answered by the test. */
function start() {
  const reads: { resolve(snapshot: ConversationSnapshot): void; reject(error: Error): void }[] = []
  const listeners = new Set<(revision: number) => void>()
  const shown: number[] = []
  // The constructor reads at once, so `reads` already holds one entry when `start` returns.
  const reader = new ConversationReader(
    {
      getConversation: () => new Promise((resolve, reject) => reads.push({ resolve, reject })),
      subscribe: (_, onChange) => {
        listeners.add(onChange)
        return () => listeners.delete(onChange)
      },
    },
    'a',
    200,
    ({ revision }) => shown.push(revision),
  )
  const notice = (revision: number) => {
    for (const listener of listeners) listener(revision)
  }
  const answer = async (revision: number) => {
    reads.at(-1)!.resolve({ revision } as ConversationSnapshot)
    await eventually(() => expect(shown).toContain(revision))
  }
  return { reader, reads, listeners, shown, notice, answer }
}

test('all notices during a read lead to one more', async () => {
  const { reads, notice, answer, shown } = start()
  // The first read is still pending, so these three only mark it stale, and a single second read
  // follows it.
  for (const revision of [1, 2, -1]) notice(revision)
  expect(reads).toHaveLength(1)
  await answer(2)
  expect(reads).toHaveLength(2)
  await answer(3)
  expect(reads).toHaveLength(2)
  notice(-1)
  expect(reads).toHaveLength(3)
  expect(shown).toEqual([2, 3])
})

test('a read that fails is followed by the next notice only, and none by the end', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { reader, reads, listeners, notice, shown } = start()
  reads[0]!.reject(new Error('gone'))
  await eventually(() =>
    expect(log).toHaveBeenCalledWith('[chat] conversation read failed', expect.any(Error)),
  )
  // No notice came during the failed read, so nothing repeats it.
  expect(reads).toHaveLength(1)
  notice(1)
  expect(reads).toHaveLength(2)
  // Marks the pending read stale, which would bring a third one if `end` didn't prevent it.
  notice(2)
  reader.end()
  reads[1]!.resolve({ revision: 1 } as ConversationSnapshot)
  // Lets the reader's continuation run first; otherwise the counts would hold before it had a
  // chance to read again.
  await new Promise(resolve => setTimeout(resolve))
  expect([reads.length, listeners.size, shown.length]).toEqual([2, 0, 0])
  log.mockRestore()
})
