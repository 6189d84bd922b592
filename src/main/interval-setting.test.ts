import { expect, test } from 'vitest'
import { intervalSetting } from './interval-setting'

test.each([
  ['250', 250],
  ['', undefined],
  [undefined, undefined],
  ['0', undefined],
  ['-5', undefined],
  ['soon', undefined],
  // A timer that is given more fires all the time.
  ['1e12', 2 ** 31 - 1],
])('an interval of %j is %j', (text, interval) => {
  expect(intervalSetting(text)).toBe(interval)
})
