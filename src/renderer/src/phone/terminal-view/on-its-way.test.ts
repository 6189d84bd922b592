/*
 * Follows inputs through OnItsWay from sending or waiting, over breaks, to being settled, missed
 * or lost. Listener calls are collected as strings in one list, so their order and number can be
 * compared. Fake timers drive both the deadlines and the age of an entry.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OnItsWay } from './on-its-way'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const input = (requestId: string, data: string) => ({
  type: 'input' as const,
  requestId,
  data,
  until: 3000,
  seen: [],
})

function start() {
  const heard: string[] = []
  const onItsWay = new OnItsWay({
    onSlow: ({ type }) => heard.push(`slow ${type}`),
    onMissed: requestId => heard.push(`missed ${requestId}`),
    onLost: () => heard.push('lost'),
    onSettled: () => heard.push('settled'),
  })
  return { heard, onItsWay }
}

// Pausing drops the wheel input, but two entries remain, so "settled" is heard only once the line
// goes as well. Settling returns the data of a key, but null for the line, which is now just a
// question.
test('after a break, keys are sent as they were, and lines only asked for', () => {
  const { heard, onItsWay } = start()
  const key = input('1', '\x1b')
  onItsWay.add(key)
  onItsWay.add({ ...input('2', 'a password'), enter: true })
  onItsWay.add({ type: 'wheel', rows: 3, requestId: '3' })
  onItsWay.pause()
  expect(onItsWay.again()).toEqual([key, { type: 'ask', requestId: '2' }])
  expect([onItsWay.settle('1'), onItsWay.settle('2')]).toEqual(['\x1b', null])
  expect(heard).toEqual(['settled'])
})

test('what finds no connection is sent once on the next one', () => {
  const { heard, onItsWay } = start()
  const [key, line] = [input('1', '\r'), { ...input('2', 'npm test'), enter: true as const }]
  onItsWay.wait(key)
  onItsWay.wait(line)
  onItsWay.pause()
  expect(onItsWay.again()).toEqual([key, line])
  // The first again() marked both as sent and cleared their deadlines. That is why the line is
  // only asked for now, and nothing is missed later.
  onItsWay.pause()
  expect(onItsWay.again()).toEqual([key, { type: 'ask', requestId: '2' }])
  vi.advanceTimersByTime(3000)
  expect(heard).toEqual([])
})

test('what finds none in time is told, together with what was typed behind it', () => {
  const { heard, onItsWay } = start()
  onItsWay.wait(input('1', '\x03'))
  onItsWay.pause()
  vi.advanceTimersByTime(2000)
  onItsWay.wait({ ...input('2', 'npm start'), enter: true })
  // The deadline of the first input reports everything that waits, so the second is missed after
  // only 1000 ms.
  vi.advanceTimersByTime(1000)
  expect(heard).toEqual(['missed 1', 'missed 2'])
})

test('what is not confirmed is seen, and then the connection is lost', () => {
  const { heard, onItsWay } = start()
  onItsWay.add(input('1', '\r'))
  vi.advanceTimersByTime(5000)
  onItsWay.pause()
  vi.advanceTimersByTime(60_000)
  expect(heard).toEqual(['slow input', 'lost'])
  // Resuming starts both timers afresh, which adds a second "slow" and "lost", but the entry keeps
  // its original time. At the last pause it is 670000 ms old and is dropped as forgotten.
  onItsWay.resume()
  vi.advanceTimersByTime(5000)
  expect(heard).toHaveLength(4)
  onItsWay.pause()
  vi.advanceTimersByTime(600_000)
  onItsWay.pause()
  expect([onItsWay.isEmpty, heard.at(-1)]).toEqual([true, 'settled'])
})
