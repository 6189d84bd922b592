/*
 * Checks how a typed text is recognized in an agent's input box.
 */
import { expect, test } from 'vitest'
import { TextInBox } from './text-in-box'

test('a text is found though the agent joins letters and accents', () => {
  let typed = ''
  const box = new TextInBox('Übergröße'.normalize('NFD'), 'claude', () => ({ typed, suggestion: '' }))
  // Both forms lose their accents before they are compared.
  typed = 'Übergröße'.normalize('NFC')
  expect(box.isThere()).toBe(true)
})
