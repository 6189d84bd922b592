import { type MemoEdit, mergeMemos } from '../../../../shared/memo'
import type { PhoneMemoView } from '../../../../shared/phone/memo'

/** Pages, and which of them hide a secret. */
export type MaskedPages = Pick<PhoneMemoView, 'pages' | 'hidden'>

/** Stands for a page with a secret, which stays whole and gets no words from elsewhere. */
const HIDDEN = '\x02'

/** Makes one memo of what was written here and of the Mac's. */
export function mergeWithMacs(
  { base, mine }: MemoEdit,
  macs: MaskedPages,
  kept?: 'mine' | 'theirs',
): MaskedPages & { hasClash: boolean } {
  const secrets = macs.pages.filter((_, page) => macs.hidden[page])
  const cover = (pages: readonly string[]) =>
    pages.flatMap(page => (secrets.includes(page) ? ['', HIDDEN + secrets.indexOf(page)] : [page]))
  const merged = mergeMemos({ base: cover(base), mine: cover(mine) }, cover(macs.pages), kept)
  const pages = merged.pages.flatMap((page, at) => {
    if (page.startsWith(HIDDEN)) return [secrets[Number(page.slice(1))]!]
    return merged.pages[at + 1]?.startsWith(HIDDEN) && page.trim() === '' ? [] : [page]
  })
  return { pages, hidden: pages.map(page => secrets.includes(page)), hasClash: merged.hasClash }
}
