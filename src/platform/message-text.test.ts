/*
 * Sends a message through encodeMessage and decodeText and compares what comes out with what went
 * in.
 */
import { expect, test } from 'vitest'
import { decodeText, encodeMessage, fromBase64, PIECE_LENGTH } from './message-text'

test('long bytes go ahead of their message in short pieces and arrive in their places', () => {
  const bytes = (length: number) => Uint8Array.from({ length }, (_, i) => (i * i) % 251)
  const message = (make: (length: number) => unknown) => [
    'save',
    make(100_001),
    { small: make(2), none: make(0) },
    undefined,
    [make(40_000), 'é'],
  ]
  const ahead: string[] = []
  const text = encodeMessage(message(bytes), piece => ahead.push(piece))

  expect(text.length).toBeLessThan(300)
  expect(Math.max(...ahead.map(piece => piece.length))).toBeLessThanOrEqual(PIECE_LENGTH)
  // At 12,288 bytes a piece, 100,001 bytes make 9 pieces and 40,000 make 4. The text names only
  // these numbers, so decoding must take the pieces in the order they left, and use them up.
  const pieces = ahead.map(fromBase64)
  expect(decodeText(text, count => Buffer.concat(pieces.splice(0, count)))).toEqual(
    message(length => Buffer.from(bytes(length))),
  )
  expect(pieces).toEqual([])
})
