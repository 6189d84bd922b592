/*
 * Gathers what the map draws from the window's model, the session relations and the stored
 * choices. With a session in the middle it builds the tree around it and, in the map view, a
 * layout of that tree; with none it lays out the forest of the listed sessions instead. Both
 * layouts depend on `centerId` in opposite ways, so at most one of them is there at a time. Filter
 * and order start from storage and are written back with each change.
 */
import { useEffect, useMemo, useState } from 'react'
import { aroundMapLayout, forestMapLayout } from '../../../shared/organisation/map'
import type { RelationPart } from '../../../shared/organisation/related-parts'
import { parentsInWords, sessionIndex } from '../../../shared/organisation/relations'
import { sessionForestFor } from '../../../shared/organisation/session-forest'
import {
  type RelatedOrder,
  type SessionTree,
  sessionTreeFor,
} from '../../../shared/organisation/session-tree'
import { orderForAllSessions } from '../../../shared/organisation/sidebar-order'
import { sortedWorkspaces } from '../model/display-order'
import { useWindow } from '../model/model'
import { useSessionRelations } from '../model/pushed/session-relations'
import { setMapScope } from '../model/tabs/map-tab'
import { useListedSessions } from '../session-parts/listing'
import {
  storedRelatedOrder,
  storedRelationFilter,
  storeRelatedOrder,
  storeRelationFilter,
} from './relation-filters'

const NO_TREE: SessionTree = { ancestors: [], siblings: [], descendants: [], other: [] }

/** What the map shows, worked out of the sessions and their relations. */
export function useMap(viewWidth: number) {
  const scope = useWindow(model => model.mapScope)
  const workspaces = useWindow(sortedWorkspaces)
  const relations = useSessionRelations()
  const index = useMemo(() => sessionIndex(workspaces), [workspaces])
  const listed = useListedSessions()
  const sessions = useMemo(() => orderForAllSessions(listed, []), [listed])
  const { filter, order, ...choices } = useStoredChoices()

  // An id that the index doesn't know gives null here, just as no id does. `isGone` tells the two
  // apart.
  const center = (scope.around !== null && index.get(scope.around)) || null
  const centerId = center?.session.id ?? null
  const isGone = scope.around !== null && !center
  // Takes a middle that no longer exists out of the window's scope. The render before that already
  // counts it as no middle, so the forest is drawn without waiting for this.
  useEffect(() => {
    if (isGone) setMapScope({ ...scope, around: null })
  }, [isGone, scope])

  // Only the `viewed` order needs the recent sessions; with null the hook asks for nothing.
  const viewedIds = useViewedIds(order === 'viewed' ? centerId : null)
  const tree = useMemo(
    () => (centerId === null ? NO_TREE : sessionTreeFor(relations, centerId, workspaces, order, viewedIds)),
    [relations, centerId, workspaces, order, viewedIds],
  )
  // A relation counts from either end: with A to B and B to C, the middle B is paired with A and
  // C. The set holds a session once even if several relations link the two.
  const pairedIds = useMemo(
    () =>
      new Set(
        relations.flatMap(({ from, to }) => (from === centerId ? [to] : to === centerId ? [from] : [])),
      ),
    [relations, centerId],
  )
  const counts: Record<RelationPart, number> = {
    all: tree.ancestors.length + tree.siblings.length + tree.descendants.length + tree.other.length,
    above: tree.ancestors.length,
    beside: tree.siblings.length,
    below: tree.descendants.length,
    also: tree.other.length,
  }

  const forest = useMemo(() => {
    if (centerId !== null) return null
    const { rows, unlinked } = sessionForestFor(relations, sessions)
    return forestMapLayout(
      rows.map(({ session, depth }) => ({ id: session.id, depth })),
      unlinked.map(({ session }) => session.id),
      relations,
    )
  }, [centerId, relations, sessions])
  // In other views than the map this is null, and with a middle the forest is null as well, which
  // leaves `layout` null.
  const around = useMemo(
    () =>
      centerId !== null && scope.view === 'map' ? aroundMapLayout(tree, centerId, filter, viewWidth) : null,
    [tree, centerId, scope.view, filter, viewWidth],
  )
  return {
    scope,
    workspaces,
    relations,
    /** Every session, those too that lists leave out. */
    index,
    /** What is drawn when nothing is in the middle. */
    sessions,
    parents: useMemo(() => parentsInWords(relations, index), [relations, index]),
    center,
    tree,
    /** The sessions with a relation of their own to the one in the middle. */
    pairedIds,
    counts,
    filter,
    order,
    ...choices,
    /** Null while the sessions around one are listed. */
    layout: around ?? forest,
  }
}

/** How the person likes to see what is around a session. */
function useStoredChoices() {
  // The reader is passed without being called, so React runs it to set up the state and not with
  // each later render.
  const [filter, setFilter] = useState(storedRelationFilter)
  const [order, setOrder] = useState(storedRelatedOrder)
  return {
    filter,
    order,
    onFilter(next: RelationPart) {
      storeRelationFilter(next)
      setFilter(next)
    },
    onOrder(next: RelatedOrder) {
      storeRelatedOrder(next)
      setOrder(next)
    },
  }
}

/** The recently viewed sessions, asked for anew with each session that comes into the middle. */
function useViewedIds(centerId: string | null): readonly string[] {
  const [ids, setIds] = useState<readonly string[]>([])
  useEffect(() => {
    if (centerId === null) return
    // Belongs to one request. The cleanup turns it off when the middle changes or the map goes, so
    // a slow earlier answer can't replace a later one.
    let isLatest = true
    window.api.getRecentSessions().then(
      answer => isLatest && setIds(answer),
      error => console.warn('[map] the recently viewed sessions are not there:', error),
    )
    return () => {
      isLatest = false
    }
  }, [centerId])
  // Until a new answer comes, or after a failed one, these are still the ids of the last answer,
  // and at first an empty list.
  return ids
}
