/*
 * Tests how sent messages are matched with what was read: when one counts as arrived, when it is
 * given up, what has left the queue, and which ones stand behind it. The builders place everything
 * around one fixed moment, so that no result depends on the clock.
 */
import { expect, test } from 'vitest'
import type { ConversationTurn } from '../../../../shared/conversation/turns'
import { isBehindQueue, leftQueue, type SentMessage, stillOnTheirWay, type Written } from './sent-store'

const SENT_AT = Date.parse('2026-03-01T10:00:00Z')

/**
 * The id is also the offset in milliseconds, so messages differ in time as well as in name. They
 * never expire unless a test sets `waitMs`.
 */
const sent = (id: number, text: string, more: Partial<SentMessage> = {}): SentMessage => ({
  id,
  text,
  at: SENT_AT + id,
  waitMs: Infinity,
  others: [],
  ...more,
})
/**
 * Seconds are counted from the sending: a negative number is a turn that was there before.
 */
const turn = (text: string, seconds: number): ConversationTurn => ({
  role: 'user',
  ts: new Date(SENT_AT + seconds * 1000).toISOString(),
  parts: [{ kind: 'text', text }],
})
/**
 * The total equals the turns given, as if none earlier were left out.
 */
const written = (turns: ConversationTurn[], queued: Written['queued'] = []): Written => ({
  turns,
  totalTurns: turns.length,
  queued,
  unsent: [],
})
const idsLeft = (messages: readonly SentMessage[], snapshot: Written, afterMs = 1000) =>
  stillOnTheirWay(messages, snapshot, SENT_AT + afterMs).map(({ id }) => id)

test.each([
  ['stays until it is written', written([turn('Yes', -60)]), [1]],
  ['has arrived', written([turn('Yes', 1)]), []],
  ['waits for the agent', written([], [{ id: 'q1', text: 'Yes' }]), []],
])('a message %s', (_, snapshot, left) => {
  // The space at the end is there on purpose: it mustn't keep the message from being recognised.
  expect(idsLeft([sent(1, 'Yes ')], snapshot)).toEqual(left)
})

test.each([
  ['a tab', 'Name\tAge', 'Name    Age'],
  ['an accent of its own', 'Open cafe\u0301.png', 'Open caf\u00e9.png'],
  ['a character without width', 'zero\u200bwidth', 'zerowidth'],
  ['what would be a key', 'new\fpage', 'newpage'],
])('a message with %s has arrived when its agent has written it down', (_, text, words) => {
  expect(idsLeft([sent(1, text)], written([turn(words, 1)]))).toEqual([])
  expect(idsLeft([sent(1, text)], written([], [{ id: 'q1', text: words }]))).toEqual([])
})

test('one message that arrives takes no other with the same words along', () => {
  const first = written([turn('Yes', 1)])
  // The first message takes the only turn. The second gets that turn's name in its `others`, and
  // so stays.
  const left = stillOnTheirWay([sent(1, 'Yes'), sent(2, 'Yes')], first, SENT_AT + 1000)
  expect(left.map(({ id }) => id)).toEqual([2])
  // Reading the same snapshot again must not let the old turn count for the second message.
  expect(idsLeft(left, first)).toEqual([2])
  expect(idsLeft(left, written([turn('Yes', 1), turn('Yes', 3)]))).toEqual([])
})

test('a message that never comes goes once the conversation was read late enough', () => {
  const message = sent(0, '/model', { waitMs: 500 })
  // The limit itself is too late: 499 ms is under 500 and keeps the message, 500 drops it.
  expect(idsLeft([message], written([]), 499)).toEqual([0])
  expect(idsLeft([message], written([]), 500)).toEqual([])
})

test.each([
  ['is on its way', 'a', [turn('No', -60), turn('Go on', -9)], ['q1']],
  ['was written meanwhile', 'a', [turn('No', -60), turn('Go on', -9), turn('Go on', 1)], []],
  ['began another conversation', 'b', [turn('Go on', 1)], []],
])('a message that has left the queue %s', (_, conversation, turns, left) => {
  const before = {
    ...written([turn('No', -60), turn('Go on', -9)], [{ id: 'q1', text: 'Go on' }]),
    conversation: 'a',
  }
  // In 'a', two turns were known, so only a third counts as new and the 'Go on' from before
  // doesn't. In 'b' none were known, so its single turn is enough.
  expect(leftQueue(before, { ...written(turns), conversation }).map(({ id }) => id)).toEqual(left)
})

test('what follows a waiting message stands behind it, and what has left the queue before it', () => {
  const queued = [{ id: 'q1', text: 'One' }]
  // 'One' is taken to be q1 and drops out, which puts q1 among the `others` of 'Two'.
  const [two] = stillOnTheirWay([sent(1, 'One'), sent(2, 'Two')], written([], queued), SENT_AT)
  expect(isBehindQueue(two!, queued)).toBe(true)
  expect(isBehindQueue(sent(3, 'Zero'), queued)).toBe(false)
  // Although q1 is among its `others`, having a `queueId` means that it was in the queue itself,
  // so it stands before the rest.
  expect(isBehindQueue(sent(4, 'Zero', { queueId: 'q0', others: ['q1'] }), queued)).toBe(false)
})
