/*
 * Tests the verdict on a reading of the memo, and whether the phone's last write is still in what
 * the Mac has. Both are pure functions, so tables of cases are enough, without clock or network.
 * The verdicts of the first table are worked out while the table is built, and its tests only
 * compare strings.
 */
import { expect, test } from 'vitest'
import { judgeMemoPull, type MemoSituation, memoWriteSurvives, textOfPages } from './judge'

/**
 * Begins with a phone that saved and shows "one" at r1, and a reply at r2, so each case names only
 * what differs.
 */
const judge = (remote: string[], situation: Partial<MemoSituation> = {}) =>
  judgeMemoPull(
    {
      isOutdated: false,
      knownRevision: 'r1',
      saved: textOfPages(['one']),
      shown: textOfPages(['one']),
      lastWrite: null,
      isComposing: false,
      isFocused: false,
      ...situation,
    },
    { pages: remote, hidden: [], revision: 'r2' },
  )

/**
 * Differs from what is saved, so it stands for writing that has not been sent yet.
 */
const WRITTEN = { shown: textOfPages(['one, mine']) }
/**
 * The last save made "on" into "one". A reply of "two" has lost that, but "one" with a second page
 * still has it.
 */
const SAVED_LATELY = { lastWrite: { base: ['on'], mine: ['one'] } }

test.each([
  ['an answer from before a save', judge(['two'], { isOutdated: true }), 'ignore'],
  ['nothing new', judge(['two'], { knownRevision: 'r2' }), 'ignore'],
  ['the Mac was started anew', judge(['one'], WRITTEN), 'adopt-revision'],
  ['it has what is written here', judge(['one, mine'], WRITTEN), 'adopt-revision'],
  ['in the middle of a word', judge(['two'], { ...WRITTEN, isComposing: true }), 'ignore'],
  ['both wrote, which is settled in saving', judge(['two'], WRITTEN), 'ignore'],
  ['what was saved is gone', judge(['two'], SAVED_LATELY), 'conflict'],
  ['another page has changed', judge(['one', 'two'], SAVED_LATELY), 'apply'],
  ['the person reads along in the text', judge(['two'], { isFocused: true }), 'ignore'],
  ['only the Mac wrote', judge(['two']), 'apply'],
  ['no pages', judge([], { saved: textOfPages(['']), shown: textOfPages(['']) }), 'adopt-revision'],
])('%s', (_, verdict, expected) => {
  expect(verdict).toBe(expected)
})

const LONG = 'Ask the shop about partial refunds before the release'

// After the name come the pages before the write, the pages written, what the Mac has now, and
// whether the write survives.
test.each([
  ['typed words are there', [''], ['a b c'], ['x a b c'], true],
  ['typed words are gone', [LONG], [`${LONG} today`], [LONG], false],
  ['a deleted word is back', [LONG], [LONG.replace('partial ', '')], [LONG], false],
  ['it stays deleted', [LONG], [LONG.replace('partial ', '')], [LONG.replace('partial ', '!')], true],
  ['a new page is there', ['a'], ['a', ''], ['a b', 'c'], true],
  ['they are on another page', ['a', 'b'], ['a', 'b c'], ['b c d'], true],
  ['the Mac wrote beside them', [LONG], [`${LONG} today`], [`${LONG} now, or today`], true],
  ['a deleted page is back', ['a', 'b'], ['a'], ['a', 'b'], false],
])('%s', (_, base, mine, remote, survives) => {
  expect(memoWriteSurvives({ base, mine }, remote)).toBe(survives)
})
