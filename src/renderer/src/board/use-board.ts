/*
 * Gathers the statuses, relations and peeks of the listed sessions and derives from them what the
 * board draws. Entries lead to the forest, the forest and the states to the lanes, and the lanes
 * to the cards, which need to know each session's lead. The filter comes last, so it narrows the
 * lanes and columns but leaves cards and counts whole. Each step is memoized on what it reads.
 */
import { useCallback, useMemo, useRef } from 'react'
import {
  type BoardFilter,
  type BoardState,
  countBoardAgents,
  countStates,
  filterLeadBoard,
  isFilterActive,
  leadBoard,
  leadIndex,
  matchesBoardFilter,
  nodeIndex,
  statusBoard,
  subProgress,
  treeFromRows,
} from '../../../shared/organisation/board'
import { sessionForestFor } from '../../../shared/organisation/session-forest'
import { orderForAllSessions } from '../../../shared/organisation/sidebar-order'
import { useAllSessionScreenStatuses } from '../model/pushed/screen-status'
import { useSessionRelations } from '../model/pushed/session-relations'
import { type BoardCards, cardModelOf, keepSameCards } from '../session-parts/card-model'
import { useListedSessions } from '../session-parts/listing'
import { useBoardPeeks } from '../session-parts/peek/peeks'
import { useNow } from '../ui/use-now'

/** Every listed session with what it does, as lanes and as columns. Behind other pages it stays as it is. */
export function useBoard(active: boolean, filter: BoardFilter) {
  const listed = useListedSessions()
  // The map keeps the order it is filled in, which `ids` and the cards take over from it.
  const entries = useMemo(
    () => new Map(orderForAllSessions(listed, []).map(entry => [entry.session.id, entry])),
    [listed],
  )
  const ids = useMemo(() => [...entries.keys()], [entries])
  const relations = useSessionRelations()
  const forest = useMemo(() => {
    const { rows, unlinked } = sessionForestFor(relations, [...entries.values()])
    const treeRows = rows.map(({ session, depth }) => ({ id: session.id, depth }))
    return {
      rows: treeRows,
      unlinked: unlinked.map(({ session }) => session.id),
      nodes: nodeIndex(treeFromRows(treeRows)),
    }
  }, [relations, entries])

  const { running, statuses } = useAllSessionScreenStatuses(active)
  // Gets a new identity whenever `statuses` changes, which is what makes the memos that list it
  // run again.
  const stateOf = useCallback((id: string): BoardState => statuses.get(id)?.state ?? 'idle', [statuses])
  const peeks = useBoardPeeks(ids, active)
  const now = useNow(active)

  const lanes = useMemo(
    () => leadBoard(forest.rows, forest.unlinked, stateOf, id => entries.get(id)?.session.role === 'lead'),
    [forest, stateOf, entries],
  )
  const previous = useRef<BoardCards>(new Map())
  const cards = useMemo(() => {
    const leads = leadIndex(lanes)
    const next = [...entries].map(([id, entry]) => {
      // A session that the index maps to itself, or to nothing, gets no lead name.
      const leadId = leads.get(id)
      return cardModelOf(entry, {
        status: statuses.get(id),
        peek: peeks.get(id),
        now,
        sub: subProgress(forest.nodes.get(id), stateOf),
        leadName: leadId && leadId !== id ? entries.get(leadId)!.session.name : null,
      })
    })
    // Each rebuild, such as one caused by a new `now`, is set against the last cards. The ref is
    // written after this, so that it still holds those of the render before.
    return keepSameCards(previous.current, next)
  }, [entries, statuses, peeks, now, forest, stateOf, lanes])
  previous.current = cards

  const shown = useMemo(() => {
    if (!isFilterActive(filter)) return { lanes, columns: statusBoard(ids, stateOf) }
    const passes = (id: string) => {
      const { state, agent } = cards.get(id)!
      const role = entries.get(id)!.session.role
      return matchesBoardFilter({ state, role, ...(agent && { agent }) }, filter)
    }
    // The ids are filtered before the columns are built, whereas the lanes are built from all
    // sessions and filtered afterwards.
    return { lanes: filterLeadBoard(lanes, passes), columns: statusBoard(ids.filter(passes), stateOf) }
  }, [filter, lanes, ids, stateOf, cards, entries])

  return {
    /** The screens are being read; before that every session would seem idle. */
    isReady: running,
    entries,
    cards,
    peeks,
    counts: useMemo(() => countStates(ids, stateOf), [ids, stateOf]),
    agentCounts: useMemo(
      () => countBoardAgents([...cards.values()].map(({ agent }) => agent ?? undefined)),
      [cards],
    ),
    ...shown,
  }
}
