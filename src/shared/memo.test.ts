/*
 * Checks the handling of memo pages: turning and deleting them, merging two changed versions
 * against their common base, and moving a place in the text along with the changes of others. The
 * merge tests pass the base and both versions as lists of pages, so a deleted or added page is
 * tested in the same way as a word.
 */
import { expect, test } from 'vitest'
import { deleteMemoPage, followPlace, mergeMemos, turnMemoPage } from './memo'

test('pages turn around both ends and leave one when they are deleted', () => {
  // A step back from page 0 gives -1, which has to come out as 2 of three pages and not stay
  // negative.
  expect([turnMemoPage(2, 1, 3), turnMemoPage(0, -1, 3), turnMemoPage(0, 1, 1)]).toEqual([0, 2, 0])
  expect(deleteMemoPage(['a', 'b', 'c'], 2)).toEqual({ pages: ['a', 'b'], index: 1 })
  expect(deleteMemoPage(['a', 'b', 'c'], 0)).toEqual({ pages: ['b', 'c'], index: 0 })
  // Deleting the only page leaves an empty one, since a memo has at least one page.
  expect(deleteMemoPage(['a'], 0)).toEqual({ pages: [''], index: 0 })
})

// Each row gives the base, my version, their version and the merged pages. Where both added at one
// place, theirs comes first, as in "buy eggs milk".
test.each([
  ['only I wrote', ['a'], ['a b'], ['a'], ['a b']],
  ['at two places', ['one two three'], ['one, two three'], ['one two three four'], ['one, two three four']],
  ['at the same place', ['buy'], ['buy milk'], ['buy eggs'], ['buy eggs milk']],
  ['the same', ['buy'], ['buy milk'], ['buy milk and eggs'], ['buy milk and eggs']],
  ['the same page behind a space', ['a '], ['a ', 'b c '], ['a d ', 'b c '], ['a d ', 'b c ']],
  ['I am about to go on', ['a '], ['a b '], ['a c'], ['a c b ']],
  ['a line each', ['- a\n'], ['- a\n- mine'], ['- a\n- theirs'], ['- a\n- theirs\n- mine']],
  ['each deleted another word', ['a b c d'], ['a c d'], ['a b c'], ['a c']],
  ['a page each', ['a'], ['a', 'mine'], ['a', 'theirs'], ['a', 'theirs', 'mine']],
  ['I deleted a page', ['a', 'b', 'c'], ['a', 'c'], ['a', 'b', 'c d'], ['a', 'c d']],
  ['where they wrote, too', ['a', 'b', 'c'], ['a', 'c'], ['a', 'd b', 'c'], ['a', 'd ', 'c']],
  ['they deleted the last one, where I wrote', ['a', 'b'], ['a', 'd b'], ['a'], ['a', 'd ']],
])('one memo of two: %s', (_, base, mine, theirs, expected) => {
  expect(mergeMemos({ base, mine }, theirs).pages).toEqual(expected)
})

test('a choice between two texts is about their place alone', () => {
  // Only 6 against 7 is a clash. Their "Do" and my "y" on the second page stand apart from it, so
  // they survive whichever side is kept.
  const edit = { base: ['meet at 5 pm', 'x'], mine: ['meet at 6 pm', 'x y'] }
  const theirs = ['Do meet at 7 pm', 'x']
  expect(mergeMemos(edit, theirs)).toEqual({ pages: ['Do meet at 7 6 pm', 'x y'], hasClash: true })
  expect(mergeMemos(edit, theirs, 'mine').pages).toEqual(['Do meet at 6 pm', 'x y'])
  expect(mergeMemos(edit, theirs, 'theirs').pages).toEqual(['Do meet at 7 pm', 'x y'])
})

test('a memo of a megabyte holds nobody up', () => {
  const lines = Array.from({ length: 20_000 }, (_, at) => `Line ${at} of what the build said at some time`)
  const changed = (word: string, every: number) => [
    lines.map((line, at) => (at % every === 0 ? `${line} ${word}` : line)).join('\n'),
  ]
  const start = process.cpuUsage()
  const { pages } = mergeMemos({ base: [lines.join('\n')], mine: changed('mine', 99) }, changed('theirs', 98))
  const { user } = process.cpuUsage(start)
  // Every 99th line from 0 on makes 203 of 20,000, and every 98th makes 205. Splitting at a word
  // gives one piece more than there are words, hence 204 and 206.
  expect([pages[0]!.split('mine').length, pages[0]!.split('theirs').length]).toEqual([204, 206])
  // The usage comes in microseconds, so this allows one second. Processor time does not count the
  // time in which other programs hold the machine.
  expect(user / 1000).toBeLessThan(1000)
})

test.each([
  ['before me', ['a b'], 3, ['c a b'], [0, 5]],
  ['behind me', ['a b'], 1, ['a c b'], [0, 1]],
  ['on both sides', ['a b c'], 3, ['x a b y c'], [0, 5]],
  ['a page away', ['x', 'a b'], 3, ['a b'], [0, 3]],
  ['all of it away', ['a', 'b'], 1, ['a'], [0, 1]],
  ['more than once', ['a b'], 3, ['c a  d   b'], [0, 10]],
])('others wrote %s', (_, before, offset, after, [page, now]) => {
  // The place is on the last page of the old memo. In "a page away" that page moves from 1 to 0,
  // and the offset within it stays 3.
  expect(followPlace({ page: before.length - 1, offset }, before, after)).toEqual({ page, offset: now })
})
