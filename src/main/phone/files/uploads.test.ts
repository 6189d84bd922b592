/*
 * Runs `Uploads` through repeated, early and forgotten pieces, and through more unfinished files
 * than it may hold. Fake timers let the ten minutes of waiting pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Uploads } from './uploads'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const MIB = 1024 * 1024

test('a file arrives whole and once, whatever comes twice, too early or after a piece was forgotten', () => {
  const stored: string[] = []
  const uploads = new Uploads<string>()
  // `push` answers the new length, so a file stored twice would show as a higher number.
  const send = (key: string, from: number, text: string) =>
    uploads.take(key, { bytes: Buffer.from(text), from, size: 6 }, file => `file ${stored.push(`${file}`)}`)
  expect(send('a', 0, 'ab')).toBe(2)
  expect(send('b', 2, 'xx')).toBe(0)
  expect(send('a', 0, 'ab')).toBe(2)
  expect(send('a', 4, 'ef')).toBe(2)
  expect(send('a', 2, 'cd')).toBe(4)
  expect([send('a', 4, 'ef'), send('a', 4, 'ef')]).toEqual(['file 1', 'file 1'])
  expect(send('b', 0, 'gh')).toBe(2)
  // Just the time after which an upload is forgotten, so `b` has to begin again at 0.
  vi.advanceTimersByTime(600_000)
  expect(send('b', 2, 'ij')).toBe(0)
  expect(send('b', 0, 'ghijkl')).toBe('file 2')
  expect(stored).toEqual(['abcdef', 'ghijkl'])
})

test('files that are never finished don’t fill the memory', () => {
  const uploads = new Uploads<string>()
  const bytes = Buffer.alloc(30 * MIB)
  const send = (key: string, from: number) => uploads.take(key, { bytes, from, size: 31 * MIB }, () => key)
  for (const key of ['a', 'b', 'c', 'd']) expect(send(key, 0)).toBe(30 * MIB)
  // The repeated piece adds no bytes but moves `a` behind `b`. With `e`, 150 MiB are held, over
  // the limit of 128, so `b` goes.
  expect(send('a', 1)).toBe(30 * MIB)
  send('e', 0)
  // It had waited longest.
  expect(send('b', 30 * MIB)).toBe(0)
  expect(send('a', 30 * MIB)).toBe('a')
})
