/*
 * Builds the card for the session under the pointer out of its entry, status, ancestors and a peek
 * at its screen. The entry and the path follow the pointer at once, whereas the peek waits until
 * the same id has rested for the delay. Without an entry there is no card, but that is decided
 * after the hooks, since React needs the same hooks in each render.
 */
import { useEffect, useMemo, useState } from 'react'
import type { SessionRelation } from '../../../shared/organisation/relations'
import { sessionTreeFor } from '../../../shared/organisation/session-tree'
import type { SessionEntry } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { cardModelOf } from '../session-parts/card-model'
import { useBoardPeeks } from '../session-parts/peek/peeks'
import { useNow } from '../ui/use-now'
import type { MapCardModel } from './canvas/node-card'

/** The screen of a session is read once the pointer has rested on it for so long. */
const HOVER_PEEK_DELAY_MS = 150

interface HoveredSession {
  active: boolean
  entry: SessionEntry | undefined
  relations: readonly SessionRelation[]
  workspaces: readonly Workspace[]
  statuses: ReadonlyMap<string, SessionScreenStatus>
}

/** What there is to say about the session under the pointer. */
export function useNodeCard(hovered: HoveredSession): MapCardModel | null {
  const { active, entry, relations, workspaces, statuses } = hovered
  const id = entry?.session.id
  const restsOn = useRested(id)
  const isPeeking = active && restsOn !== undefined
  const peeks = useBoardPeeks(
    useMemo(() => (restsOn === undefined ? [] : [restsOn]), [restsOn]),
    isPeeking,
  )
  const now = useNow(isPeeking)
  // The names stand in the reverse of the tree's order: ancestors [a, b] become the path [b, a].
  // `map` has made a new array by then, so `reverse` leaves the tree's own list as it was.
  const path = useMemo(
    () =>
      id === undefined
        ? []
        : sessionTreeFor(relations, id, workspaces, 'oldest')
            .ancestors.map(({ session }) => session.name)
            .reverse(),
    [relations, id, workspaces],
  )
  if (!entry || id === undefined) return null
  const facts = { status: statuses.get(id), peek: peeks.get(id), now, sub: null, leadName: null }
  return { ...cardModelOf(entry, facts), path }
}

/** The value once it has stayed the same for a moment. */
function useRested(id: string | undefined): string | undefined {
  const [rested, setRested] = useState<string>()
  useEffect(() => {
    if (id === undefined) return
    const timer = setTimeout(setRested, HOVER_PEEK_DELAY_MS, id)
    // Leaving a session stops a timer that still runs and forgets an id that has already rested,
    // so the next session has to wait out the full delay too.
    return () => {
      clearTimeout(timer)
      setRested(undefined)
    }
  }, [id])
  return rested
}
