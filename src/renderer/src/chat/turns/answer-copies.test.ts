/*
 * Pins down the exact text of the copied origin lines and quotes, spaces and line breaks included.
 * Times are written in the local zone, so each dated case stubs TZ before answerMeta runs, and the
 * stubs are taken back after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type AnswerPlace, answerForAgent, answerMeta, commentInChat } from './answer-copies'

const PLACE: AnswerPlace = { sessionId: '1c9f03aa-5b7e-4d0c-9a51-0c2f6a1d7e42', at: null }
const LINK = 'orvane://session/1c9f03aa'

afterEach(() => vi.unstubAllEnvs())

test.each([
  ['Asia/Seoul', '2026-03-04 09:05 (UTC+09:00)'],
  ['America/New_York', '2026-03-03 19:05 (UTC-05:00)'],
  ['Asia/Kolkata', '2026-03-04 05:35 (UTC+05:30)'],
  ['UTC', '2026-03-04 00:05 (UTC+00:00)'],
])('an answer is dated as it is in %s', (zone, time) => {
  vi.stubEnv('TZ', zone)
  const place = {
    ...PLACE,
    sessionName: 'Refunds',
    at: '2026-03-04T00:05:00Z',
    answerNumber: 3,
    answerTotal: 7,
  }
  expect(answerMeta(place)).toBe(`From "Refunds" in Orvane · ${LINK}\nAnswer 3 of 7 · answered ${time}`)
})

test('what isn’t known is left out', () => {
  // 'soon' is no date and a number needs its total, so both fall away and only the first line is
  // left.
  expect(answerForAgent({ ...PLACE, at: 'soon', answerNumber: 3 }, ' Yes.\n')).toBe(
    `From a session in Orvane · ${LINK}\n\nYes.`,
  )
})

test('a comment quotes the picked words, cut when they are many', () => {
  // Drops the origin, which ends at the first blank line, and keeps the blank line that closes the
  // quote.
  const quote = (words: string) => commentInChat(PLACE, words).split('\n\n').slice(1).join('\n\n')
  expect(quote(' one \n \n two ')).toBe('> one\n>\n>  two\n\n')
  // The cut at 1499 falls into the gap: nine spaces are trimmed before the ellipsis.
  expect(quote(`${'a'.repeat(1490)} ${' '.repeat(20)}bbb${'c'.repeat(100)}`)).toBe(
    `> ${'a'.repeat(1490)}…\n\n`,
  )
  expect(quote('a'.repeat(1600))).toBe(`> ${'a'.repeat(1499)}…\n\n`)
  // Each emoji takes two UTF-16 units: 749 of them make 1498, and half of the next would be left
  // at 1499.
  expect(quote('😀'.repeat(800))).toBe(`> ${'😀'.repeat(749)}…\n\n`)
})
