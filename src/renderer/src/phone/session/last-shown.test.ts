/*
 * Checks that later turns of a chat are joined to those kept before, and that shownBefore gives as
 * many of the last ones as asked for.
 */
import { expect, test, vi } from 'vitest'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { keepShown, shownBefore } from './last-shown'

vi.hoisted(() => vi.stubGlobal('addEventListener', () => {}))

const read = (from: number, to: number) =>
  ({
    totalTurns: to,
    turns: Array.from({ length: to - from }, (_, index) => ({
      role: 'user',
      ts: `${from + index}`,
      parts: [],
    })),
  }) as unknown as ConversationSnapshot

test('a chat that has gone on is kept with the turns that it still shows, and shown again with as many as asked for', () => {
  keepShown('a', read(0, 4))
  keepShown('a', read(2, 6))
  // Turns 0 to 3 and 2 to 5 share two, so together they make six, not eight.
  expect(shownBefore('a', 6)?.turns).toHaveLength(6)
  expect(shownBefore('a', 4)).toEqual(read(2, 6))
  keepShown('a', read(3, 7))
  expect(shownBefore('a')).toEqual(read(2, 7))
})
