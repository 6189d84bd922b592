import { useState } from 'react'
import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'

/** The split holds the session in the middle, and so many more. */
export const MAX_PICKED = MAX_LINKED_SESSIONS - 1

interface Picks {
  /** Those in sight, in the order in which they were picked. */
  shown: readonly string[]
  /** Those that a filter hides. */
  hidden: readonly string[]
}

/** Sorts out what was picked. Of more than fit into the split, the first ones stay. */
export function sortPicks(
  picks: readonly string[],
  relatedIds: ReadonlySet<string>,
  shownIds: ReadonlySet<string>,
): Picks {
  const live = picks.filter(id => relatedIds.has(id))
  return {
    shown: live.filter(id => shownIds.has(id)).slice(0, MAX_PICKED),
    hidden: live.filter(id => !shownIds.has(id)),
  }
}

/** The sessions to open beside the one in the middle. */
export function usePicks(relatedIds: ReadonlySet<string>, shownIds: ReadonlySet<string>) {
  const [picks, setPicks] = useState<readonly string[]>([])
  const { shown, hidden } = sortPicks(picks, relatedIds, shownIds)
  // What has no room now isn't picked again later by itself.
  const kept = picks.filter(id => !shownIds.has(id) || shown.includes(id))
  if (kept.length < picks.length) setPicks(kept)

  const toggle = (id: string) => {
    if (picks.includes(id)) setPicks(picks.filter(pick => pick !== id))
    else if (shown.length < MAX_PICKED) setPicks([...picks, id])
  }
  return { shown, hiddenCount: hidden.length, toggle }
}
