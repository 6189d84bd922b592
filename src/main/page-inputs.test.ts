/*
 * Checks at run time which arguments checkPageInput lets through, and at compile time that its
 * table takes what the message types allow.
 */
import { expect, expectTypeOf, test } from 'vitest'
import type { RequestName } from '../bridge/types'
import { DEFAULT_SETTINGS } from '../shared/records/settings'
import { checkPageInput, type Refused } from './page-inputs'

const tooLong = 'That is too long to be kept.'
const wrong = 'That has the wrong form to be used.'

// A row without a third entry must pass. The limit depends on the field: three million characters
// are too long for a folder's name, yet fine for a memo, which has none. An array in place of a
// record has the wrong form, not a wrong size.
test.each<[RequestName, unknown[], string?]>([
  ['saveSettings', [DEFAULT_SETTINGS]],
  ['saveSettings', [{ ...DEFAULT_SETTINGS, ofLater: { any: 'thing' } }]],
  ['saveSettings', [Array(1000).fill('x')], wrong],
  ['saveSettings', [{ theme: 'x'.repeat(3_000_000) }], tooLong],
  ['createFolder', ['Work']],
  ['createFolder', [], wrong],
  ['createFolder', ['x'.repeat(3_000_000)], tooLong],
  // What a page leaves out in the middle arrives as null.
  ['addSession', ['w', 'regular', null, 'ls', null]],
  ['updateSessionMemo', ['w', 's', 'note']],
  ['updateSessionMemo', ['w', 's', 'note', ['next page']]],
  ['updateSessionMemo', ['w', 's', 'x'.repeat(3_000_000), [], ['']]],
  ['updateSessionMemo', ['w', 's', 7], wrong],
  ['createTerminal', ['s', '/home', 80, 24]],
  ['createTerminal', ['s', {}, 80, 24], wrong],
  ['createTerminal', ['s', '/home', 80, 24, ['bash']], wrong],
  ['syncGridSessions', [['a', 'b']]],
  ['syncGridSessions', [null], wrong],
  ['syncGridSessions', [[{}]], wrong],
])('%s, case %#', (name, args, refusal) => {
  const check = () => checkPageInput(name, args)
  if (refusal) expect(check).toThrow(refusal)
  else expect(check).not.toThrow()
})

// Does nothing when run: a message that the table would refuse shows up as a type error here.
test('no call that the contract allows is refused for its form', () => {
  expectTypeOf<Refused>().toBeNever()
})
