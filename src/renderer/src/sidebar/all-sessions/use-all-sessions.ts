/*
 * Narrows the sessions of the listed workspaces by label, then by status, and builds a forest from
 * a list of entries. The status step is asked about the ids that passed the labels, so the two
 * filters add up. Each step is memoised and hands the next one the same array until its own input
 * changes.
 */
import { useMemo } from 'react'
import { sessionForestFor } from '../../../../shared/organisation/session-forest'
import { orderForAllSessions } from '../../../../shared/organisation/sidebar-order'
import { matchesSessionLabels } from '../../../../shared/records/labels'
import type { SessionEntry } from '../../../../shared/records/lists'
import { tagsInUse } from '../../../../shared/records/tags'
import { useWindow } from '../../model/model'
import { useSessionIdsInState } from '../../model/pushed/screen-status'
import { useSessionRelations } from '../../model/pushed/session-relations'
import { useListedWorkspaces, useSessionsOf } from '../../session-parts/listing'
import { useStoredView } from '../sidebar-view'
import type { StatusFilter } from '../toolbar/status-summary'

const idsOf = (entries: readonly SessionEntry[]) => entries.map(({ session }) => session.id)

/** Every listed session, and what the filters leave of them. */
export function useAllSessions(statusFilter: StatusFilter | null) {
  const all = useSessionsOf(useListedWorkspaces())
  const labels = useStoredView(view => view.labels)
  const labelled = useMemo(
    () => all.filter(({ session }) => matchesSessionLabels(session, labels)),
    [all, labels],
  )
  const labelledIds = useMemo(() => idsOf(labelled), [labelled])
  // Without a set there is nothing to filter by, and the labelled list goes on as the same array.
  // An empty set is different: it leaves no session at all.
  const idsInState = useSessionIdsInState(statusFilter, labelledIds)
  const shown = useMemo(
    () => (idsInState ? labelled.filter(({ session }) => idsInState.has(session.id)) : labelled),
    [labelled, idsInState],
  )
  // The known ids and the test for roles come from the unfiltered list, so a change of filter
  // doesn't alter them.
  return {
    all,
    /** What the filter by role and tag leaves. */
    labelledIds,
    /** What all filters leave. */
    shown,
    knownIds: useMemo(() => new Set(idsOf(all)), [all]),
    hasRoles: all.some(({ session }) => session.role !== undefined),
  }
}

/** Pinned trees first, else in the order of the sidebar: they don't move when something is viewed. */
export function useSessionForest(shown: readonly SessionEntry[]) {
  const relations = useSessionRelations()
  // Needs a list that keeps its identity between renders: a fresh array each time would build the
  // forest anew on each render.
  return useMemo(() => sessionForestFor(relations, orderForAllSessions(shown, [])), [relations, shown])
}

/**
 * Reads the workspaces of the model and not the filtered entries, so a tag stays in the answer
 * when the filters hide its sessions.
 */
export function useKnownTags(): readonly string[] {
  const workspaces = useWindow(model => model.workspaces)
  return useMemo(() => tagsInUse(workspaces.flatMap(({ sessions }) => sessions)), [workspaces])
}
