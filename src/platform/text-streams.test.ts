/*
 * Plays the page by hand: each message sent is kept with the callback that answers it, and a test
 * calls that when the page is to have caught up. Who wrote a text is noted separately once they
 * need wait no longer. Time is faked, so the waits of half a second and five seconds pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TextStreams } from './text-streams'

let sent: { message: string; taken: () => void }[]
let taken: string[]
let gaps: string[][]
let streams: TextStreams

beforeEach(() => {
  vi.useFakeTimers()
  sent = []
  taken = []
  gaps = []
  streams = new TextStreams(
    (head, texts, taken) => sent.push({ message: [...head, texts.join('')].join(' '), taken }),
    head => gaps.push(head),
  )
})
afterEach(() => {
  vi.useRealTimers()
})

const add = (id: string, text: string, canRest = false) =>
  streams.add(['output', id], [text], () => taken.push(text), canRest)
const messages = () => sent.map(({ message }) => message)

test('texts join while the page is behind, and each is answered when it has dealt with it', () => {
  // Three messages may be underway for each stream, so 4 and 5 wait, while b has its own count.
  for (const text of ['1', '2', '3', '4', '5']) add('a', text)
  add('b', 'x')
  expect(messages()).toEqual(['output a 1', 'output a 2', 'output a 3', 'output b x'])

  sent[0]!.taken()
  expect(messages().slice(4)).toEqual(['output a 45'])
  expect(taken).toEqual(['1'])
  for (const { taken } of sent.slice(1)) taken()
  expect(taken).toEqual(['1', '2', '3', 'x', '4', '5'])

  for (const text of ['6', '7', '8', '9']) add('a', text)
  // Flushing sends 9 as a fourth message, past the limit of three.
  streams.flush()
  expect(messages().slice(5)).toEqual(['output a 6', 'output a 7', 'output a 8', 'output a 9'])
})

test('nobody waits long for a page that hangs, which hears of the gap when it has caught up', () => {
  for (const text of ['1', '2', '3', '4']) add('a', text)
  vi.advanceTimersByTime(4999)
  expect(taken).toEqual([])
  vi.advanceTimersByTime(1)
  // Sorted because 4, which was never sent, is settled before those underway.
  expect(taken.sort()).toEqual(['1', '2', '3', '4'])
  add('a', '5')
  expect(taken.at(-1)).toBe('5')

  for (const { taken } of sent.slice(1)) taken()
  expect(gaps).toEqual([])
  // The gap is told only with the last outstanding answer. The stream is then forgotten, so 6
  // starts it afresh.
  sent[0]!.taken()
  expect(gaps).toEqual([['output', 'a']])
  add('a', '6')
  expect(messages()).toEqual(['output a 1', 'output a 2', 'output a 3', 'output a 6'])
  // The late answers don't settle 1, 2 and 3 a second time, and 6 is still unanswered.
  expect(taken).toHaveLength(5)
})

test('what can rest travels twice a second, or before anything that can not', () => {
  const rest = (id: string, text: string) => add(id, text, true)
  rest('a', '1')
  vi.advanceTimersByTime(499)
  // Joins the wait that 1 began and doesn't prolong it.
  rest('a', '2')
  rest('b', 'x')
  expect(messages()).toEqual([])
  vi.advanceTimersByTime(1)
  expect(messages()).toEqual(['output a 12', 'output b x'])

  rest('a', '3')
  rest('b', 'y')
  // Takes along only what rests in its own stream, so y stays behind.
  add('a', '4')
  expect(messages().slice(2)).toEqual(['output a 34'])
  streams.flush()
  expect(messages().slice(3)).toEqual(['output b y'])

  // Exactly the most that may rest; one more character sends it all at once.
  rest('b', 'z'.repeat(64 * 1024))
  expect(sent).toHaveLength(4)
  rest('b', '!')
  expect(sent).toHaveLength(5)
  for (const { taken } of sent) taken()
  vi.runAllTimers()
  expect([sent.length, taken.length, gaps]).toEqual([5, 8, []])
})
