/*
 * Checks the sidebar's pure helpers: stored text that is broken or of the wrong shape falls back
 * to empty values, and tags and times are shortened for display.
 */
import { expect, test } from 'vitest'
import { readCollapsed, readFilter } from './sidebar-view'
import { shortActivityTime } from './threads/use-chat-threads'
import { listedTags } from './toolbar/label-filter'

test.each([
  ['{"role":"boss","tag":"api"}', null, 'api'],
  ['{"role":"lead","tag":""}', 'lead', null],
  ['{"role"', null, null],
  ['null', null, null],
  [null, null, null],
])('reads the stored filter %s', (text, role, tag) => {
  expect(readFilter(text)).toEqual({ role, tag })
})

test('reads the folded branches, whatever else the text holds', () => {
  expect([...readCollapsed('["a",1,"b"]')]).toEqual(['a', 'b'])
  expect(readCollapsed('{"a":1}').size).toBe(0)
})

test('lists twelve tags, the chosen one among them', () => {
  // One more than fits: choosing `t12`, the thirteenth, puts it first and pushes `t11` out.
  const known = Array.from({ length: 13 }, (_, index) => `t${index}`)
  expect(listedTags(null, known)).toEqual(known.slice(0, 12))
  expect(listedTags('t12', known)).toEqual(['t12', ...known.slice(0, 11)])
})

test.each([
  [-5, 'now'],
  [59, '59m'],
  [60, '1h'],
  [90, '1h'],
  [24 * 60, '1d'],
])('%i minutes ago is %s', (minutes, words) => {
  // The activity is at 0, so -5 minutes puts it in the future.
  expect(shortActivityTime(0, minutes * 60_000)).toBe(words)
})
