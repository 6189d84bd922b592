import { differingPassages, followOffset, mergeTexts, PAGE_BREAK } from './text/merge-texts'

/** A session's memo as pages of plain text; there is always one. */
export const memoPagesOf = (memo = '', memoPages: readonly string[] = []): string[] => [memo, ...memoPages]

/** Whether anything would be lost with a session's memo. */
export const hasMemoWords = ({ memo, memoPages }: { memo?: string; memoPages?: readonly string[] }) =>
  memoPagesOf(memo, memoPages).some(page => page.trim() !== '')

/** The page so many steps on, around both ends. */
export const turnMemoPage = (index: number, step: number, count: number) =>
  (((index + step) % count) + count) % count

/** The pages without one of them, and which to show then. */
export function deleteMemoPage(pages: readonly string[], index: number): { pages: string[]; index: number } {
  const left = pages.filter((_, page) => page !== index)
  return left.length > 0
    ? { pages: left, index: Math.min(index, left.length - 1) }
    : { pages: [''], index: 0 }
}

/** What somebody wrote, and what stood there when they began. */
export interface MemoEdit {
  base: readonly string[]
  mine: readonly string[]
}

/**
 * Makes one memo of two that both changed: what either side deleted is gone, and what either added is there. Where both added
 * at the same place, mine stands behind theirs, unless they say the same, or only one of them is to be `kept`.
 */
export function mergeMemos(
  { base, mine }: MemoEdit,
  theirs: readonly string[],
  kept?: 'mine' | 'theirs',
): { pages: readonly string[]; hasClash: boolean } {
  if (isSameMemo(mine, base)) return { pages: theirs, hasClash: false }
  if (isSameMemo(theirs, base) || isSameMemo(theirs, mine)) return { pages: mine, hasClash: false }
  const { text, hasClash } = mergeTexts(rowOf(base), rowOf(mine), rowOf(theirs), kept)
  return { pages: text.split(PAGE_BREAK), hasClash }
}

const rowOf = (pages: readonly string[]) => pages.join(PAGE_BREAK)

/** What one memo has in place of the other's words, for people to read. */
export const memoDifferences = (mine: readonly string[], theirs: readonly string[]) =>
  differingPassages(rowOf(mine), rowOf(theirs)).map(passage => ({
    mine: passage.mine.replaceAll(PAGE_BREAK, '\n').trim(),
    theirs: passage.theirs.replaceAll(PAGE_BREAK, '\n').trim(),
  }))

export interface MemoPlace {
  page: number
  offset: number
}

/** Where a place is after others have changed the memo. */
export function followPlace(
  { page, offset }: MemoPlace,
  before: readonly string[],
  after: readonly string[],
): MemoPlace {
  if (isSameMemo(before, after)) return { page, offset }
  const row = rowOf(after)
  const until = rowOf([...before.slice(0, page), before[page]!.slice(0, offset)]).length
  const pages = row.slice(0, followOffset(rowOf(before), row, until)).split(PAGE_BREAK)
  return { page: pages.length - 1, offset: pages.at(-1)!.length }
}

export const isSameMemo = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((page, index) => page === other[index])
