import { create } from 'zustand'
import {
  closeSessionTab,
  EMPTY_SESSION_TABS,
  keepSessionTab,
  moveSessionTab,
  normalizeSessionTabs,
  previewSessionTab,
  pruneSessionTabs,
  type SessionTabState,
  showSessionTabs,
  withTabIds,
} from '../../../../shared/organisation/session-tabs'
import { findSession } from '../../../../shared/records/lists'
import { follow, readModel, type WindowModel } from '../model'
import { onScreenSessionIds, viewedSessionId } from '../on-screen'
import { handleSelect } from '../select-session'
import { focusSessionInput } from '../session-view/input-focus'

export const useSessionTabState = create<SessionTabState>(() => EMPTY_SESSION_TABS)
export const readSessionTabs = useSessionTabState.getState

const setTabs = (state: SessionTabState) => useSessionTabState.setState(state, true)

/** The tabs of the last run; none when they can't be read. */
export async function readStoredTabs(): Promise<SessionTabState> {
  try {
    return normalizeSessionTabs(await window.api.getSessionTabs())
  } catch (error) {
    console.error('Failed to read the session tabs:', error)
    return EMPTY_SESSION_TABS
  }
}

/**
 * Brings back tabs and the session that was viewed last, then keeps the tabs in step with the screen and stored. To be
 * called once the sessions are in the model.
 */
export function restoreSessionTabs(stored: SessionTabState): void {
  setTabs(stored)
  useSessionTabState.subscribe(state => {
    window.api.setSessionTabs(state).catch(error => console.error('Failed to store the session tabs:', error))
  })
  showLastViewed()

  follow(screenKey, followScreen)
  follow(({ workspaces }) => workspaces, dropTabsOfEndedSessions)
}

/** Whether sessions have tabs at all. */
export const hasTabs = ({ settings }: WindowModel) => settings.showSessionTabs ?? true

function showLastViewed(): void {
  const model = readModel()
  const entry = findSession(model.workspaces, readSessionTabs().activeId)
  if (!entry || !hasTabs(model) || viewedSessionId(model) !== null) return
  handleSelect(entry.workspace, entry.session)
  focusSessionInput(entry.session.id)
}

/** Changes with everything that the tabs follow. */
const screenKey = (model: WindowModel) =>
  [
    hasTabs(model),
    model.settings.previewSessionTabs,
    viewedSessionId(model),
    ...onScreenSessionIds(model),
  ].join()

function followScreen(): void {
  const model = readModel()
  if (!hasTabs(model)) return
  const preview = model.settings.previewSessionTabs ?? true
  setTabs(showSessionTabs(readSessionTabs(), onScreenSessionIds(model), viewedSessionId(model), preview))
}

function dropTabsOfEndedSessions(workspaces: WindowModel['workspaces']): void {
  const state = readSessionTabs()
  setTabs(
    withTabIds(
      state,
      pruneSessionTabs(state.ids, id => findSession(workspaces, id) !== undefined),
    ),
  )
}

/** Closes a tab. Answers the one beside it. */
export function closeTab(id: string): string | null {
  const state = readSessionTabs()
  const { ids, neighbor } = closeSessionTab(state.ids, id)
  setTabs(withTabIds(state, ids, state.activeId === id ? neighbor : state.activeId))
  return neighbor
}

export function closeTabs(closing: readonly string[]): void {
  const state = readSessionTabs()
  setTabs(
    withTabIds(
      state,
      pruneSessionTabs(state.ids, id => !closing.includes(id)),
    ),
  )
}

/** Moves a tab within the row, which keeps it. */
export function moveTab(id: string, toIndex: number): void {
  const state = keepSessionTab(readSessionTabs(), id)
  setTabs(withTabIds(state, moveSessionTab(state.ids, id, toIndex)))
}

export function keepTab(id: string): void {
  setTabs(keepSessionTab(readSessionTabs(), id))
}

export function makePreview(id: string): void {
  setTabs(previewSessionTab(readSessionTabs(), id, onScreenSessionIds(readModel())))
}

/** Whether a tab can give way to the next session again. */
export function canMakePreview(id: string): boolean {
  const model = readModel()
  const { ids, previewIds } = readSessionTabs()
  const isKept = ids.includes(id) && !previewIds.includes(id)
  return (model.settings.previewSessionTabs ?? true) && isKept && onScreenSessionIds(model).includes(id)
}
