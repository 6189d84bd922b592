/*
 * Pins the plugin pages' size texts, the kinds of diff lines and the count line, each through a
 * table of cases.
 */
import { expect, test } from 'vitest'
import type { PluginSearchItem } from '../../../../shared/plugins/search'
import { kindOf } from './install-dialog'
import { countLine } from './plugin-browse'
import { sizeOf } from './plugin-words'

test.each([
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1536, '1.5 KB'],
  [1_048_576, '1.0 MB'],
])('%i bytes are %s', (bytes, words) => {
  expect(sizeOf(bytes)).toBe(words)
})

// File headers of a diff begin with the same signs as changed lines, yet count as neither.
test.each([
  ['+x', 'added'],
  ['-x', 'removed'],
  ['+++ b/x', undefined],
  ['--- a/x', undefined],
  [' x', undefined],
])('the line %j is %s', (line, kind) => {
  expect(kindOf(line)).toBe(kind)
})

test.each([
  [0, 0, false, 'No plugins found.'],
  [3, 3, false, '3 found.'],
  [1000, 30, true, '1000 found — showing 30. GitHub says this list may be incomplete.'],
])('of %i, %i are shown', (total, shown, incomplete, line) => {
  // The array has a length but only empty slots, so these cases rest on the number of items alone.
  const items = Array<PluginSearchItem>(shown)
  expect(countLine({ status: 'ok', total, items, incomplete })).toBe(line)
})
