/*
 * Checks backgrounds, the fitting of pictures, the size limit and file types on plain values, with
 * a capture and a reencode made up here.
 */
import { expect, test } from 'vitest'
import { contentTypeOf, isImageFile } from './image-files'
import { backgroundFrom } from './page-background'
import { fitRect } from './video-posters'
import { captureWithinLimit } from './within-limit'

// Half clear still counts as a colour; only an alpha of 0 is passed over.
test.each([
  [['rgb(1, 2, 3)', 'red'], 'normal', 'rgb(1, 2, 3)'],
  [['rgba(0, 0, 0, 0)', 'rgb(0 0 0 / 50%)'], 'dark', 'rgb(0 0 0 / 50%)'],
  [['transparent', 'rgb(0 0 0 / 0%)'], 'dark', '#121212'],
  [['transparent', ''], 'light dark', '#ffffff'],
])('a page with %j in a %s scheme lies on %s', (colors, scheme, background) => {
  expect(backgroundFrom(colors, scheme)).toBe(background)
})

// The picture is 10 by 10. Contain scales it by 5 and centres it at x = (100 - 50) / 2; cover
// scales it by 10, so 25 hang over above and below.
test.each([
  ['fill', { x: 0, y: 0, width: 100, height: 50 }],
  ['contain', { x: 25, y: 0, width: 50, height: 50 }],
  ['cover', { x: 0, y: -25, width: 100, height: 100 }],
])('a square picture in a wide box: %s', (fit, place) => {
  expect(fitRect({ width: 100, height: 50 }, 10, 10, fit)).toEqual(place)
})

test('a picture that is too large is made smaller, or left out', async () => {
  const picture = (length: number) => ({ base64: 'x'.repeat(length), contentType: 'image/jpeg' })
  const capture = async () => picture(10)
  const tried: number[] = []
  const reencode = async (_: unknown, quality: number) => {
    tried.push(quality)
    // A try that throws must not end the search for a smaller picture.
    if (quality === 0.7) throw new Error('no memory')
    return picture(quality * 10)
  }
  expect(await captureWithinLimit(capture, { screenshotLimitBytes: 10 })).toEqual(picture(10))
  expect(await captureWithinLimit(capture, { screenshotLimitBytes: 9 })).toBeNull()
  expect(await captureWithinLimit(capture, { screenshotLimitBytes: 5, reencode })).toEqual(picture(5))
  expect(await captureWithinLimit(capture, { screenshotLimitBytes: 2, reencode })).toBeNull()
  // At 0.5 the picture has 5 characters, which meets the first limit; for 2, even the 3 left at
  // 0.3 are too many.
  expect(tried).toEqual([0.7, 0.5, 0.7, 0.5, 0.3])
})

// The name decides only where the type is empty or unknown.
test.each([
  ['', 'x.PNG', 'image/png'],
  ['', 'x.heic', ''],
  ['application/octet-stream', 'x.png', 'application/octet-stream'],
  ['image/gif', 'x', 'image/gif'],
  ['application/pdf', 'x.png', null],
])('takes a file of type "%s" named %s for %s', (type, name, taken) => {
  expect(isImageFile({ type, name }) ? contentTypeOf({ type, name }) : null).toBe(taken)
})
