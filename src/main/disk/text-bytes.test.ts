/*
 * Checks that bytes are taken for text and decoded by their mark, or else by trying encodings in
 * turn.
 */
import { expect, test } from 'vitest'
import { decodeText, isText } from './text-bytes'

// Bytes e9 74 fail as UTF-8 and are no high pair, so Latin-1 is left; so does a last e9 without a
// partner.
test.each([
  ['UTF-8', 'c3a9 0a ed959c', 'é\n한'],
  ['UTF-8 with a mark', 'efbbbf 61', 'a'],
  ['UTF-16, the low bytes first', 'fffe 6100 5cd5', 'a한'],
  ['UTF-16, the high bytes first', 'feff 0061 d55c', 'a한'],
  ['EUC-KR', '61 c7d1 b1db', 'a한글'],
  ['Latin-1', 'e9 74 e9', 'été'],
  ['Latin-1 with one sign at the end', '61 e9', 'aé'],
  ['nothing', '', ''],
])('%s is read as it was written', (_, hex, text) => {
  const bytes = Buffer.from(hex.replaceAll(' ', ''), 'hex')
  expect([isText(bytes), decodeText(bytes)]).toEqual([true, text])
})

test('what holds a NUL is no text', () => {
  expect(isText(Buffer.from([0x89, 0x50, 0, 1]))).toBe(false)
})
