/** The session tabs of the main window. Functions here answer what they were given when nothing changes. */
export interface SessionTabState {
  /** The sessions that have a tab, from left to right. */
  ids: string[]
  /** The tab that was viewed last. */
  activeId: string | null
  /** Tabs that give way to the next session shown. */
  previewIds: string[]
}

export const EMPTY_SESSION_TABS: SessionTabState = { ids: [], activeId: null, previewIds: [] }

/** Reads what was stored or sent, whatever it is. */
export function normalizeSessionTabs(raw: unknown): SessionTabState {
  if (typeof raw !== 'object' || raw === null) return EMPTY_SESSION_TABS
  const { ids: rawIds, activeId, previewIds } = raw as Record<string, unknown>
  const ids = stringIds(rawIds)
  return {
    ids,
    activeId: typeof activeId === 'string' && ids.includes(activeId) ? activeId : null,
    previewIds: stringIds(previewIds).filter(id => ids.includes(id)),
  }
}

function stringIds(raw: unknown): string[] {
  if (!Array.isArray(raw)) return []
  return [...new Set(raw.filter(id => typeof id === 'string' && id !== ''))]
}

/** The state with other tabs; what the new list lacks is neither active nor a preview any more. */
export function withTabIds(
  state: SessionTabState,
  ids: string[],
  activeId: string | null = state.activeId,
): SessionTabState {
  const active = activeId && ids.includes(activeId) ? activeId : null
  const previewIds = state.previewIds.filter(id => ids.includes(id))
  const unchanged =
    ids === state.ids && active === state.activeId && previewIds.length === state.previewIds.length
  return unchanged ? state : { ids, activeId: active, previewIds }
}

/** Follows the screen: every session on it has a tab, and preview tabs of others give their places away. */
export function showSessionTabs(
  state: SessionTabState,
  onScreen: readonly string[],
  viewedId: string | null,
  preview: boolean,
): SessionTabState {
  if (preview && onScreen.length === 0) return state
  const leaving = preview ? state.previewIds.filter(id => !onScreen.includes(id)) : []
  const previews = new Set(preview ? state.previewIds.filter(id => onScreen.includes(id)) : [])
  const freePlaces = state.ids.filter(id => leaving.includes(id))

  let ids = state.ids
  let anchor = state.activeId
  for (const id of onScreen) {
    if (!ids.includes(id)) {
      const place = freePlaces.shift()
      ids = place === undefined ? openSessionTab(ids, id, anchor) : ids.map(tab => (tab === place ? id : tab))
      if (preview) previews.add(id)
    }
    anchor = id
  }
  ids = pruneSessionTabs(ids, id => !freePlaces.includes(id))

  const next = {
    ids,
    activeId: viewedId ?? (state.activeId && ids.includes(state.activeId) ? state.activeId : null),
    previewIds: ids.filter(id => previews.has(id)),
  }
  return sameTabs(state, next) ? state : next
}

function sameTabs(a: SessionTabState, b: SessionTabState): boolean {
  const sameIds = (a: string[], b: string[]) =>
    a.length === b.length && a.every((id, index) => id === b[index])
  return a.activeId === b.activeId && sameIds(a.ids, b.ids) && sameIds(a.previewIds, b.previewIds)
}

export function keepSessionTab(state: SessionTabState, id: string): SessionTabState {
  if (!state.previewIds.includes(id)) return state
  return { ...state, previewIds: state.previewIds.filter(preview => preview !== id) }
}

export function previewSessionTab(
  state: SessionTabState,
  id: string,
  onScreen: readonly string[],
): SessionTabState {
  if (!state.ids.includes(id) || state.previewIds.includes(id) || !onScreen.includes(id)) return state
  return { ...state, previewIds: state.ids.filter(tab => tab === id || state.previewIds.includes(tab)) }
}

/** The tab at its new place, no further than the ends of the row. */
export function moveSessionTab(ids: string[], id: string, toIndex: number): string[] {
  const index = ids.indexOf(id)
  if (index < 0) return ids
  const others = ids.toSpliced(index, 1)
  const place = placeWithin(toIndex, others.length)
  return place === index ? ids : others.toSpliced(place, 0, id)
}

export const placeWithin = (place: number, count: number) => Math.max(0, Math.min(place, count))

/** A new tab stands right of `afterId`, else at the end. */
function openSessionTab(ids: string[], id: string, afterId?: string | null): string[] {
  if (ids.includes(id)) return ids
  const after = afterId ? ids.indexOf(afterId) : -1
  return after < 0 ? [...ids, id] : ids.toSpliced(after + 1, 0, id)
}

/** The neighbour is the tab that moves into the closed one's place, else the one to its left. */
export function closeSessionTab(ids: string[], id: string): { ids: string[]; neighbor: string | null } {
  const index = ids.indexOf(id)
  if (index < 0) return { ids, neighbor: null }
  const left = ids.toSpliced(index, 1)
  return { ids: left, neighbor: left[index] ?? left[index - 1] ?? null }
}

/** The next (1) or previous (-1) tab, around both ends. */
export function stepSessionTab(
  ids: readonly string[],
  currentId: string | null,
  direction: 1 | -1,
): string | null {
  const index = currentId === null ? -1 : ids.indexOf(currentId)
  if (index < 0) return ids.at(direction === 1 ? 0 : -1) ?? null
  return ids[(index + direction + ids.length) % ids.length]!
}

export function pruneSessionTabs(ids: string[], exists: (id: string) => boolean): string[] {
  return ids.every(exists) ? ids : ids.filter(exists)
}

export function tabsToClose(ids: readonly string[], id: string, scope: 'all' | 'others' | 'right'): string[] {
  if (scope === 'all') return [...ids]
  if (scope === 'others') return ids.filter(tab => tab !== id)
  const index = ids.indexOf(id)
  return index < 0 ? [] : ids.slice(index + 1)
}
