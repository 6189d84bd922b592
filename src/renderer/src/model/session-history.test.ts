/*
 * Checks the history steps as pure functions: views are folded onto the empty history, then
 * stepped through with a chosen test of which sessions exist. `toBe` demands the same object,
 * which is how callers recognise a step that leads nowhere.
 */
import { expect, test } from 'vitest'
import { EMPTY_HISTORY, historyAfterView, historyBack, historyForward } from './session-history'

const viewed = (...ids: (string | null)[]) => ids.reduce(historyAfterView, EMPTY_HISTORY)
const all = () => true

test('steps back and forward like a browser', () => {
  // The null and the repeated "b" add nothing, so this starts from back a, b with c current.
  const back = historyBack(viewed('a', 'b', null, 'b', 'c'), all)
  expect(back).toEqual({ back: ['a'], current: 'b', forward: ['c'] })
  expect(historyAfterView(back, 'b')).toBe(back)
  expect(historyForward(back, all)).toEqual(viewed('a', 'b', 'c'))
  expect(historyAfterView(back, 'd')).toEqual({ back: ['a', 'b'], current: 'd', forward: [] })
})

test('passes over sessions that have ended', () => {
  expect(historyBack(viewed('a', 'b', 'c'), id => id !== 'b')).toMatchObject({ back: [], current: 'a' })
  const history = viewed('a', 'b')
  expect(historyBack(history, () => false)).toBe(history)
  // The one that ended was all that lay between.
  const returned = viewed('a', 'b', 'a')
  expect(historyBack(returned, id => id !== 'b')).toBe(returned)
  // Now "a" is current with b, a ahead; without b, only "a" itself remains.
  const back = historyBack(historyBack(returned, all), all)
  expect(historyForward(back, id => id !== 'b')).toBe(back)
})

test('remembers the last fifty', () => {
  const ids = Array.from({ length: 60 }, (_, index) => String(index))
  // "59" is current, so the fifty before it are 9 to 58.
  expect(viewed(...ids).back).toEqual(ids.slice(9, 59))
})
