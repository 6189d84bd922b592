import { create } from 'zustand'
import { readStorage, readStoredIds, writeStorage } from '../../ui/local-storage'
import type { StatusFilter } from './list-model'

const LAYOUT_KEY = 'phone-session-layout'
const FOLDED_KEY = 'phone-session-folders-collapsed'

export type ListLayout = 'list' | 'tree'

interface ListView {
  layout: ListLayout
  /** The folders that are folded. */
  folded: ReadonlySet<string>
  /** These last as long as the page. */
  filter: StatusFilter
  scrollTop: number
  /** The same while it shows only what has one state. */
  filteredTop: number
}

/** How the person likes to see the list. */
export const useListView = create<ListView>(() => ({
  layout: readStorage(LAYOUT_KEY) === 'tree' ? 'tree' : 'list',
  folded: new Set(readStoredIds(FOLDED_KEY)),
  filter: null,
  scrollTop: 0,
  filteredTop: 0,
}))

export function chooseLayout(layout: ListLayout): void {
  useListView.setState({ layout })
  writeStorage(LAYOUT_KEY, layout)
}

export function foldParts(parts: readonly string[], isFolded: boolean): void {
  const folded = new Set(useListView.getState().folded)
  for (const part of parts) {
    if (isFolded) folded.add(part)
    else folded.delete(part)
  }
  useListView.setState({ folded })
  writeStorage(FOLDED_KEY, JSON.stringify([...folded]))
}

export const setFilter = (filter: StatusFilter) => useListView.setState({ filter, filteredTop: 0 })
