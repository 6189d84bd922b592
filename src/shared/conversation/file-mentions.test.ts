/*
 * Checks how files are named in a message and found in it again: which mentions become
 * attachments, which stay text, and which paths can be mentioned at all. The paths are only
 * strings; no file is read.
 */
import { expect, test } from 'vitest'
import { canBeMentioned, fileMention, splitAppAttachments, splitLeadingAttachments } from './file-mentions'

test('stored files are taken out of a message', () => {
  const picture = '/tmp/orvane-chat/2025-01-02/1700000000000-abcd1234.PNG'
  const log = '/var/tmp/orvane-chat/2025-01-02/1700000000001-abcd1234'
  const reference = { path: picture, extension: 'png', image: true }
  expect(splitAppAttachments(`@${picture} please look`)).toEqual([reference, 'please look'])
  expect(splitAppAttachments(`See @${log}\n @${picture}`)).toEqual([
    'See ',
    { path: log, extension: '', image: false },
    reference,
  ])
  // Each mention fails on one point: no blank before the @, no folder above orvane-chat, nothing
  // behind it, or a relative path. The leading blanks must survive too.
  const others = '  me@/tmp/orvane-chat/a @/orvane-chat/a.png @/tmp/orvane-chat/ @src/a.ts'
  expect(splitAppAttachments(others)).toEqual([others])
  expect(splitAppAttachments('')).toEqual([])
})

test('pictures from elsewhere are taken out where a message begins', () => {
  const shot = '/home/ada/Screenshot 1.png'
  const photo = '/home/ada/photo.jpg'
  const message = `@"${shot}" @${photo} Like @${photo}?`
  expect(splitAppAttachments(message)).toEqual([
    { path: shot, extension: 'png', image: true },
    { path: photo, extension: 'jpg', image: true },
    `Like @${photo}?`,
  ])
  expect(splitLeadingAttachments(message)).toEqual({ text: `Like @${photo}?`, paths: [shot, photo] })
  // These stay text even at the beginning: a file that is no picture, quotes that `fileMention`
  // wouldn't have written, and a quote that is never closed.
  for (const other of [`@/home/ada/notes.md Read`, `@"${photo}" Read`, `@"${shot} Read`]) {
    expect(splitAppAttachments(other)).toEqual([other])
  }
})

test('a path with a blank is named in quotes', () => {
  expect(fileMention('src/a.ts')).toBe('@src/a.ts')
  expect(fileMention('My Notes.md')).toBe('@"My Notes.md"')
})

test.each([
  ['/home/ada/My Notes.md', true],
  ['/home/ada/12"-screen.png', true],
  ['/home/ada/the "old" plan.md', false],
  ['/home/My Files/12"-screen.png', false],
  ['/home/ada/two\nlines.md', false],
])('whether a mention can name %j: %s', (path, expected) => {
  expect(canBeMentioned(path)).toBe(expected)
})
