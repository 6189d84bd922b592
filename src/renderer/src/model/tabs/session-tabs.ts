import { create } from 'zustand'
import {
  closeSessionTab,
  EMPTY_SESSION_TABS,
  normalizeSessionTabs,
  pruneSessionTabs,
  type SessionTabState,
  showSessionTabs,
  withTabIds,
} from '../../../shared/organisation/session-tabs'
import { findSession } from '../../../shared/records/lists'
import { changeModel, follow, readModel, type WindowModel } from './model'
import { onScreenSessionIds, viewedSessionId } from './on-screen'
import { handleSelect } from './select-session'
import { focusTerminalInput } from './session-view/input-focus'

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
  showLastViewed()

  follow(screenKey, followScreen)
  follow(({ workspaces }) => workspaces, dropTabsOfEndedSessions)
  useSessionTabState.subscribe(state => {
    window.api.setSessionTabs(state).catch(error => console.error('Failed to store the session tabs:', error))
  })
}

const hasTabs = ({ settings }: WindowModel) => settings.showSessionTabs ?? true

function showLastViewed(): void {
  const model = readModel()
  const entry = findSession(model.workspaces, readSessionTabs().activeId)
  if (!entry || !hasTabs(model) || model.activeSessionId !== null) return
  handleSelect(entry.workspace, entry.session)
  focusTerminalInput(entry.session.id)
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

/** Closes the tab of the session on screen and goes to the one beside it. The session keeps running. */
export function closeViewedTab(): void {
  const model = readModel()
  const tabs = readSessionTabs()
  const viewedId = viewedSessionId(model)
  if (!hasTabs(model) || viewedId === null || !tabs.ids.includes(viewedId)) return
  const { ids, neighbor } = closeSessionTab(tabs.ids, viewedId)
  setTabs(withTabIds(tabs, ids, neighbor))
  const entry = findSession(model.workspaces, neighbor)
  if (entry) handleSelect(entry.workspace, entry.session)
  else changeModel({ activeSessionId: null })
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
