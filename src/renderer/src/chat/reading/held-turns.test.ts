/*
 * Checks how `withHeldTurns` joins two readings of a conversation. `read` builds turns whose time
 * and text come from their place, so a wrong shift shows up as wrong texts, and `toBe` tells kept
 * objects from equal copies.
 */
import { expect, test } from 'vitest'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { withHeldTurns } from './held-turns'

/** The turns from one place to another, as a new reading brings them. */
const read = (from: number, to: number, text = (place: number) => `said ${place}`) =>
  ({
    totalTurns: to,
    turns: Array.from({ length: to - from }, (_, index) => ({
      role: 'user',
      ts: `t${from + index}`,
      parts: [{ kind: 'text', text: text(from + index) }],
    })),
  }) as unknown as ConversationSnapshot

const textsOf = ({ turns }: ConversationSnapshot) =>
  turns.map(({ parts }) => (parts[0]?.kind === 'text' ? parts[0].text : ''))

test('a conversation that goes on keeps the turns that are shown, as the same objects', () => {
  const older = read(10, 20)
  // The newer reading starts at 22 - 10 = 12, the older at 10: two turns are held in front, which
  // makes twelve.
  const newer = withHeldTurns(older, read(12, 22))
  expect(newer.turns.slice(0, 10)).toEqual(older.turns)
  for (const [index, turn] of older.turns.entries()) expect(newer.turns[index]).toBe(turn)
  expect(textsOf(newer)).toEqual(textsOf(read(10, 22)))
  expect(withHeldTurns(newer, read(12, 22)).turns).toEqual(newer.turns)
})

test('earlier turns come before the ones that stay', () => {
  const older = read(10, 20)
  const newer = withHeldTurns(older, read(5, 20))
  expect(textsOf(newer)).toEqual(textsOf(read(5, 20)))
  // Five earlier turns push the older first turn from index 0 to 5.
  expect(newer.turns[5]).toBe(older.turns[0])
})

test('another conversation keeps nothing', () => {
  // The totals suggest a shift of 2, but the times there are t12 and t30, so nothing is held.
  const other = { ...read(12, 22), turns: read(30, 40).turns }
  expect(withHeldTurns(read(10, 20), other).turns).toEqual(other.turns)
  expect(
    withHeldTurns(
      read(0, 20),
      read(0, 3, () => 'new'),
    ).turns,
  ).toEqual(read(0, 3, () => 'new').turns)
})
