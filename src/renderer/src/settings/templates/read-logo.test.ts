/*
 * Checks how a logo's kind is told from its name and type, how a PNG's size is read from its first
 * bytes, and with which words files are refused. The refusals tested here come before anything is
 * decoded, so these tests need no canvas.
 */
import { expect, test } from 'vitest'
import { logoKindOf, pngDimensions, readTemplateLogo } from './read-logo'

/**
 * The least that pngDimensions accepts: the signature, a chunk length of 13 and the letters IHDR,
 * then both sizes as big-endian numbers at 16 and 20.
 */
const png = (width: number, height: number) => {
  const bytes = new Uint8Array(24)
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82])
  const view = new DataView(bytes.buffer)
  view.setUint32(16, width)
  view.setUint32(20, height)
  return bytes
}

test.each([
  ['logo.PNG', '', 'png'],
  ['logo', 'image/png', 'png'],
  ['logo.svg', 'text/plain', 'svg'],
  ['logo', 'image/svg+xml', 'svg'],
  ['png', '', null],
  ['photo.jpg', 'image/jpeg', null],
])('%s of the type “%s” is read as %s', (name, type, kind) => {
  expect(logoKindOf({ name, type })).toBe(kind)
})

test('the size of a PNG stands in its head, which must be one', () => {
  expect(pngDimensions(png(4097, 10))).toEqual({ width: 4097, height: 10 })
  expect(pngDimensions(png(1, 1).subarray(0, 23))).toBeNull()
  expect(pngDimensions(png(1, 1).fill(0, 12, 16))).toBeNull()
  expect(pngDimensions(new Uint8Array(24).fill(255))).toBeNull()
})

// 2,097,153 bytes are one more than 2 MB, and rounding up makes that 2049 KB.
test.each([
  ['a.gif', new Uint8Array(4), 'Choose a PNG or SVG image.'],
  ['a.png', new Uint8Array(2_097_153), 'This file is too big (2049 KB). Use one under 2 MB.'],
  ['a.png', new TextEncoder().encode('JFIF'), 'This image could not be read. Choose another PNG or SVG.'],
  ['a.png', png(4097, 10), 'This image is too large (4097×10). Use one up to 4096px on each side.'],
])('%s is refused with a reason', async (name, bytes, problem) => {
  expect(await readTemplateLogo(new File([bytes], name))).toEqual({ problem })
})
