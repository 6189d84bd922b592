import { isSameMemo, type MemoEdit, mergeMemos } from '../../../../shared/memo'
import type { PhoneMemoView } from '../../../../shared/phone/memo'

/** There is always a page to write on. */
export const memoPagesShown = (pages: readonly string[]): string[] => (pages.length > 0 ? [...pages] : [''])

/** Two memos are equal when these are. */
export const textOfPages = (pages: readonly string[]) => JSON.stringify(pages)

export interface MemoSituation {
  /** Something has changed since the reading began that it may not know of. */
  isOutdated: boolean
  knownRevision: string
  /** What the Mac has, as far as the phone knows; null before the first reading. */
  saved: string | null
  /** What is on screen. */
  shown: string | null
  /** What the phone wrote last, and what stood there before. */
  lastWrite: MemoEdit | null
  /** An input method is in the middle of a word. */
  isComposing: boolean
  /** The person is in the text. */
  isFocused: boolean
}

export type MemoVerdict = 'ignore' | 'adopt-revision' | 'conflict' | 'apply'

/** What becomes of a reading of the memo. No words are dropped without the person's choice. */
export function judgeMemoPull(situation: MemoSituation, reply: PhoneMemoView): MemoVerdict {
  const { knownRevision, saved, shown, lastWrite } = situation
  if (situation.isOutdated || reply.revision === knownRevision) return 'ignore'
  const pages = memoPagesShown(reply.pages)
  const remote = textOfPages(pages)
  if (remote === saved || remote === shown) return 'adopt-revision'
  // What is written here meets the Mac's when it is saved.
  if (situation.isComposing || shown !== saved) return 'ignore'
  if (lastWrite && !memoWriteSurvives(lastWrite, pages)) return 'conflict'
  return situation.isFocused ? 'ignore' : 'apply'
}

/** Whether the Mac has what the phone wrote, on whatever page. */
export function memoWriteSurvives(write: MemoEdit, remote: readonly string[]): boolean {
  const withoutSpace = (pages: readonly string[]) => pages.map(page => page.replace(/\s+/g, ''))
  return isSameMemo(withoutSpace(mergeMemos(write, remote).pages), withoutSpace(remote))
}
