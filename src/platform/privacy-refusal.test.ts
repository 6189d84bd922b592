/*
 * Checks that only EPERM on macOS leads to the privacy settings, not EACCES there, nor EPERM on
 * Linux.
 */
import { expect, test } from 'vitest'
import { privacyRefusal } from './privacy-refusal'

test.each([
  ['darwin', 'EPERM', true],
  ['darwin', 'EACCES', false],
  ['linux', 'EPERM', false],
] as const)('on %s, %s leads to the privacy settings: %s', (platform, code, leads) => {
  const sentence = privacyRefusal(Object.assign(new Error(code), { code }), platform)
  expect(sentence?.includes('Privacy & Security') ?? false).toBe(leads)
})
