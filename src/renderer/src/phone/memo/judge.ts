import type { PhoneMemoView } from '../../../../shared/phone/memo'

/** What the phone wrote last, and what stood there before. */
export interface MemoWrite {
  base: readonly string[]
  mine: readonly string[]
}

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
  lastWrite: MemoWrite | null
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
  if (situation.isComposing) return 'ignore'
  if (shown !== saved) return 'conflict'
  if (lastWrite && !memoWriteSurvives(lastWrite, pages)) return 'conflict'
  return situation.isFocused ? 'ignore' : 'apply'
}

/** How much around a change tells where it was made. */
const EDIT_CONTEXT_CHARS = 12

/** Whether the Mac still has what the phone wrote last. */
export function memoWriteSurvives({ base, mine }: MemoWrite, remote: readonly string[]): boolean {
  if (base.length !== mine.length) return remote.length === mine.length
  return mine.every((after, page) => {
    const before = base[page]!
    return after === before || editSurvives(before, after, remote[page] ?? '')
  })
}

function editSurvives(before: string, after: string, now: string): boolean {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++
  const around = (text: string) =>
    text.slice(Math.max(0, start - EDIT_CONTEXT_CHARS), text.length - end + EDIT_CONTEXT_CHARS)
  const hasTyped = after.length - end > start
  return hasTyped ? now.includes(around(after)) : !now.includes(around(before))
}
