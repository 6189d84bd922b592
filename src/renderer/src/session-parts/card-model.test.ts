/*
 * Checks how cardModelOf turns a session, its screen status and its peek into a card, and how
 * keepSameCards reuses cards from one round to the next. The tests build their input through one
 * helper, so a case names just what it changes.
 */
import { expect, test } from 'vitest'
import type { SessionEntry } from '../../../shared/records/lists'
import type { TerminalSession } from '../../../shared/records/workspaces'
import type { SessionPeek } from '../../../shared/session-peek'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { cardModelOf, keepSameCards } from './card-model'

/**
 * The casts let a case leave out fields that the model doesn't read. Last output is at 700,000 and
 * now at 1,000,000, so a card is 300,000 ms old, five minutes, unless a case moves the clock.
 */
const card = (
  session: Partial<TerminalSession> = {},
  status?: Partial<SessionScreenStatus>,
  now = 1_000_000,
) =>
  cardModelOf(
    { session: { id: 's', name: 'Prices', ...session }, workspace: { name: 'shop' } } as SessionEntry,
    {
      status: status as SessionScreenStatus,
      peek: { lastLine: 'last line', lastOutputAt: 700_000 } as SessionPeek,
      now,
      sub: null,
      leadName: null,
    },
  )

// A question counts only while waiting: the one left over in a working session gives way to the
// last line. No status at all reads as idle.
test.each([
  [{ state: 'waiting', question: 'Go on?' }, 'Go on?', 'question'],
  [{ state: 'waiting' }, 'last line', 'line'],
  [{ state: 'error', error: 'Overloaded' }, 'Overloaded', 'error'],
  [{ state: 'working', question: 'Old?' }, 'last line', 'line'],
  [undefined, 'last line', 'line'],
] as const)('a card whose session says %o', (status, line, lineKind) =>
  expect(card({}, status)).toMatchObject({ line, lineKind, state: status?.state ?? 'idle' }),
)

// The rows follow the order of precedence: a named tool beats the command, so codex wins over
// claude.
test.each([
  [{ cliToolName: 'codex', initialCommand: 'claude' }, 'codex'],
  [{ remote: { host: 'h', conversation: { agent: 'claude', id: 'c' } } }, 'claude'],
  [{ cliCommand: '/usr/bin/agy --continue' }, 'agy'],
  [{ remote: { host: 'h', command: 'opencode' } }, 'opencode'],
  [{ initialCommand: 'npm start' }, null],
] as const)('who works in %o', (session, agent) => expect(card(session).agent).toBe(agent))

// Identity matters here, hence toBe. One millisecond more leaves the text of the age as it was, so
// the held object returns; 360,000 ms reads 6m and makes a new card.
test('a card that says the same stays the same object', () => {
  const held = keepSameCards(new Map(), [card()])
  expect(keepSameCards(held, [card({}, undefined, 1_000_001)]).get('s')).toBe(held.get('s'))
  expect(keepSameCards(held, [card({ tags: ['cart'] })]).get('s')).not.toBe(held.get('s'))
  expect(keepSameCards(held, [card({}, undefined, 1_060_000)]).get('s')?.ago).toBe('6m')
})
