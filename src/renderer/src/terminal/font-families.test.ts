/*
 * Checks how a typed font choice becomes a CSS font list, which must end with the same fonts that
 * an empty choice gives.
 */
import { expect, test } from 'vitest'
import { fontFamilies } from './font-families'

const usual = fontFamilies('')

test.each([
  ['Hack Nerd Font Mono', '"Hack Nerd Font Mono"'],
  ['0xProto Nerd Font', '"0xProto Nerd Font"'],
  [` 'Cascadia Code NF', monospace `, '"Cascadia Code NF", monospace'],
  ['a"; color: red', String.raw`"a\"; color: red"`],
])('%s is a name for CSS, and the usual letters stand behind it', (chosen, names) => {
  expect(fontFamilies(chosen)).toBe(`${names}, ${usual}`)
})
