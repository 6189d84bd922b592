/*
 * Checks what keys and Ctrl combinations type, how typed data maps back to a key's label, and when
 * a held key repeats. The conversions are pure and run from tables. The repeat tests use fake
 * timers, a spy that counts what was sent, and takeClick, which tells whether the click after a
 * press may type.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { controlCharacter, createKeyRepeat, KEY_BAR_ITEMS, keyName, keySequence } from './keys'

test.each([
  ['ArrowUp', false, false, '\x1b[A'],
  ['ArrowLeft', true, false, '\x1bOD'],
  ['ArrowUp', true, true, '\x1b[1;5A'],
  ['BackTab', false, true, '\x1b[Z'],
  ['ctrl-c', false, false, '\x03'],
])('%s', (item, application, ctrl, typed) => {
  const key = KEY_BAR_ITEMS.find(key => key.item === item)!
  expect(keySequence(key, application, ctrl)).toBe(typed)
})

test('what was pressed has the name that stands on its key', () => {
  const keys = KEY_BAR_ITEMS.filter(({ item }) => item !== 'Ctrl')
  // The flag also stands for Ctrl, so the second round gives arrows like \x1b[1;5A, which must
  // find the same labels.
  const typed = [false, true].flatMap(application =>
    keys.map(key => keySequence(key, application, application)),
  )
  expect(typed.map(keyName)).toEqual([...keys, ...keys].map(({ label }) => label))
  expect(keyName(controlCharacter('d')!)).toBe('^D')
})

test.each([
  ['c', '\x03'],
  ['@', '\0'],
  [' ', '\0'],
  ['_', '\x1f'],
  ['?', '\x7f'],
  ['2', null],
  ['ab', null],
  ['', null],
  ['한', null],
])('Ctrl and “%s”', (text, typed) => {
  expect(controlCharacter(text)).toBe(typed)
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// Sends come at 400 ms and then every 50 ms up to 1000, so 13 by 1020 ms. Releasing after a repeat
// swallows exactly one click.
test('a held key repeats until it is released, without one more for the click', () => {
  const send = vi.fn()
  const key = createKeyRepeat(send)
  key.press(0, 0)
  vi.advanceTimersByTime(1020)
  key.release()
  vi.advanceTimersByTime(1000)
  expect([send.mock.calls.length, key.takeClick(), key.takeClick()]).toEqual([13, false, true])
})

test('a finger that slides away types nothing, and a tap only by its click', () => {
  const send = vi.fn()
  const key = createKeyRepeat(send)
  key.press(0, 0)
  // 11 px is beyond the slop of 10, so the timer is cleared before its first send.
  key.move(11, 0)
  vi.advanceTimersByTime(1000)
  key.press(0, 0)
  key.release()
  vi.advanceTimersByTime(1000)
  expect([send.mock.calls.length, key.takeClick()]).toEqual([0, true])
})
