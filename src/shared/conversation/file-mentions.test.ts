import { expect, test } from 'vitest'
import { canBeMentioned, fileMention, splitAppAttachments } from './file-mentions'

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
  const others = '  me@/tmp/orvane-chat/a @/orvane-chat/a.png @/tmp/orvane-chat/ @src/a.ts'
  expect(splitAppAttachments(others)).toEqual([others])
  expect(splitAppAttachments('')).toEqual([])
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
