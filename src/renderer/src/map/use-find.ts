/*
 * Searches the names of the drawn sessions and scrolls the chosen match into sight. The query and
 * the wanted place among the matches are state; the matches and the index in use are derived from
 * them, so they follow the nodes and sessions as these change. Typing and stepping both end in the
 * same scroll, while Enter moves the focus to the element marked as current.
 */
import { type RefObject, useMemo, useState } from 'react'
import type { MapNode } from '../../../shared/organisation/map'
import type { SessionEntry } from '../../../shared/records/lists'
import { mapFindMatches, scrollToMapNode, stepMapFind } from './find'

const NO_NODES: readonly MapNode[] = []

/** Finds sessions on the drawn map and brings them into sight. */
export function useMapFind(
  area: RefObject<HTMLElement | null>,
  nodes: readonly MapNode[] = NO_NODES,
  sessions: ReadonlyMap<string, SessionEntry>,
  zoom: number,
) {
  const [query, setQuery] = useState('')
  const [wantedIndex, setIndex] = useState(0)
  const matchesOf = (text: string) => mapFindMatches(nodes, id => sessions.get(id)?.session.name, text)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads only what is listed
  const matches = useMemo(() => matchesOf(query), [nodes, sessions, query])
  // The matches can shrink under a wanted index: with 5 wanted and 3 matches left this gives 2,
  // and with none left 0, where `current` becomes null.
  const index = Math.min(wantedIndex, Math.max(0, matches.length - 1))
  const bringIntoSight = (id: string | undefined) => {
    const node = nodes.find(node => node.id === id)
    if (node && area.current) area.current.scrollTo(scrollToMapNode(node, zoom, area.current))
  }
  return {
    /** Null while nothing is searched for. */
    found: useMemo(() => (query.trim() === '' ? null : new Set(matches)), [query, matches]),
    current: matches[index] ?? null,
    field: {
      query,
      count: matches.length,
      index,
      onQuery(next: string) {
        setQuery(next)
        setIndex(0)
        // The query set above isn't in this render's `matches` yet, so those of the new text are
        // worked out directly.
        bringIntoSight(matchesOf(next)[0])
      },
      onStep(direction: 1 | -1) {
        if (matches.length === 0) return
        const next = stepMapFind(matches.length, index, direction)
        setIndex(next)
        bringIntoSight(matches[next])
      },
      onEnter() {
        area.current?.querySelector<HTMLElement>('[data-find="current"]')?.focus()
      },
    },
  }
}
