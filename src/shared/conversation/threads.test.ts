/*
 * Checks what a reply thread shows of itself: the quote of its answer, its name, one status for
 * several threads, and which turns are its own. The functions under test are pure, so each case
 * hands in small literals and compares the result. Only the timing test measures processor time.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../test/processor-time'
import { replyQuote, threadQuote } from './thread-quote'
import { hasEarlierThreadReplies, threadDisplayName, threadStatus, turnsAfterFork } from './threads'
import type { ConversationTurn, TurnPart } from './turns'

/**
 * The fork tests look at nothing but the time of a turn, so its parts stay empty.
 */
const at = (ts: string | null): ConversationTurn => ({ role: 'assistant', ts, parts: [] })

// In the last row the text is 242 code units long. A cut at 239 would split the first emoji, so it
// is dropped whole and 238 letters remain.
test.each([
  ['the first paragraph', '## Done ##\n\nNot this.', 'Done'],
  [
    'without marks',
    '- [x] see **the** [log](a(b).txt) in `*.ts`, _now_ or snake_case',
    'see the log in *.ts, now or snake_case',
  ],
  ['past code and tables', '```ts\nconst a = 1\n\n```\n| a |\n---\nThen this.', 'Then this.'],
  ['only code', '~~~\n```\n~~~', '(code)'],
  ['nothing', '\n\n', ''],
  ['at most three lines', 'a\nb\nc\nd', 'a\nb\nc…'],
  ['no half characters at the cut', `${'x'.repeat(238)}😀😀`, `${'x'.repeat(238)}…`],
])('quotes an answer: %s', (_, text, quote) => {
  expect(threadQuote(text)).toBe(quote)
})

// Long runs of openers can make the mark patterns backtrack. One long line is cut before they see
// it, the backticks count as a fence, and "[\n" stops after four lines.
test('an answer’s quote takes no time, whatever the answer', () => {
  for (const unit of ['[', '`', 'a\t', '[\n']) {
    const text = unit.repeat(200_000)
    expect(
      processorTime(() => threadQuote(text)),
      unit,
    ).toBeLessThan(1000)
  }
})

test('quotes the answers of a turn, not its work', () => {
  // The last text has no phase and still counts as an answer; only the commentary and the thinking
  // are left out.
  const parts: TurnPart[] = [
    { kind: 'text', text: 'Looking.', phase: 'commentary' },
    { kind: 'thinking', text: 'hm' },
    { kind: 'text', text: 'It is the cache.' },
  ]
  expect(replyQuote({ role: 'assistant', ts: null, parts })).toBe('It is the cache.')
})

test('a thread shows its name without the mark, unless nothing else is left', () => {
  expect(threadDisplayName('Fix login · thread')).toBe('Fix login')
  // Without its tail this name would be empty, so it stays whole.
  expect(threadDisplayName(' · fork')).toBe(' · fork')
  expect(threadDisplayName('Fix login · threads')).toBe('Fix login · threads')
})

test('the thread that waits for the person decides', () => {
  expect(threadStatus([{ status: 'working' }, { status: 'waiting' }])).toBe('waiting')
  expect(threadStatus([{ status: 'idle' }, { status: 'working' }])).toBe('working')
  expect(threadStatus([])).toBe('idle')
})

test('a thread’s own turns begin with the fork', () => {
  const [before, after, undated] = [at('2026-01-01T09:00:00Z'), at('2026-01-01T10:00:00Z'), at(null)]
  const forkedAt = Date.parse('2026-01-01T10:00:00Z')
  // A turn that starts at the very moment of the fork belongs to the thread; one without a time
  // doesn't.
  expect(turnsAfterFork([before, after, undated], forkedAt)).toEqual([after])
  // Comparing with NaN is false, so an unknown fork time yields no turns.
  expect(turnsAfterFork([before, after], Number.NaN)).toEqual([])

  expect(hasEarlierThreadReplies({ turns: [after], totalTurns: 9 }, forkedAt)).toBe(true)
  // A turn from before the fork shows that the snapshot reaches back far enough, though eight of
  // its nine turns or fewer may be missing.
  expect(hasEarlierThreadReplies({ turns: [before, after], totalTurns: 9 }, forkedAt)).toBe(false)
  expect(hasEarlierThreadReplies({ turns: [after], totalTurns: 1 }, forkedAt)).toBe(false)
})
