import {
  APP_PAGE_TABS_WITH_STATUS,
  LOOP_TAB_ID,
  STATUS_TAB_NAMES,
} from '../../../shared/organisation/page-tab-ids'
import { sessionsInSidebarOrder } from '../../../shared/organisation/sidebar-order'
import { findSession } from '../../../shared/records/lists'
import { sortedWorkspaces } from '../model/display-order'
import { follow, type WindowModel } from '../model/model'
import { onScreenSessionKey, viewedSessionId } from '../model/on-screen'
import { applyOpenInChat } from '../model/session-view/view-modes'
import { sessionPaneIds } from '../model/split/split-rules'
import { isMainAppWindow } from './window-mode'

/** Tells the main process what the window shows, which other surfaces go by. */
export function reportToMainProcess(): void {
  const { api } = window
  follow(viewedSessionId, id => {
    if (id === null) return
    api.pushRecentSession(id).catch(error => console.error('Failed to note the viewed session:', error))
  })

  follow(
    ({ workspaces }) => workspaces,
    workspaces => {
      const sessions = workspaces.flatMap(workspace => workspace.sessions)
      for (const id of applyOpenInChat(sessions)) {
        api.clearOpenInChat(id).catch(error => console.error('Failed to clear the open-in-chat mark:', error))
      }
    },
  )

  follow(isMainAppWindow ? seenKey : ({ gridViewSessionIds }) => gridViewSessionIds.join(), key =>
    api.setOnScreenSessions(idsIn(key)),
  )
  if (!isMainAppWindow) return
  for (const name of APP_PAGE_TABS_WITH_STATUS) {
    follow(
      ({ pageTabs }) => pageTabs.some(({ pluginId }) => STATUS_TAB_NAMES[pluginId] === name),
      isOpen => api.setAppPageTabOpen(name, isOpen),
    )
  }
  // Before the page itself asks for anything, so that it misses no change.
  follow(
    ({ activePageId }) => activePageId === LOOP_TAB_ID,
    isInFront => api.setLoopPageActive(isInFront),
  )
  follow(gridKey, key => {
    if (key === null) return
    api.syncGridSessions(idsIn(key)).catch(error => console.error('Failed to reach the grid window:', error))
  })
  follow(sidebarOrderKey, key => {
    if (key !== null) api.reportSidebarSessionOrder(idsIn(key))
  })
}

const idsIn = (key: string) => (key === '' ? [] : key.split(','))

/** Behind a page, nobody sees them, but the one beside it. */
const seenKey = (model: WindowModel) =>
  model.activePageId === null ? onScreenSessionKey(model) : (model.pagePeeks[model.activePageId] ?? '')

/**
 * What the grid window is to show: the sessions of the split. Without one it keeps its own, as long as they exist; a
 * terminal of an ended session would start a shell that nothing knows of.
 */
function gridKey(model: WindowModel): string | null {
  const { splitLayout, gridViewSessionIds, workspaces, sessionsRestored } = model
  if (!sessionsRestored) return null
  const panes = sessionPaneIds(splitLayout?.sessionIds ?? [])
  if (panes.length > 0) return panes.join()
  const left = gridViewSessionIds.filter(id => findSession(workspaces, id))
  return left.length < gridViewSessionIds.length ? left.join() : null
}

function sidebarOrderKey(model: WindowModel): string | null {
  if (!model.sessionsRestored) return null
  return sessionsInSidebarOrder(sortedWorkspaces(model), model.folders, model.settings)
    .map(({ session }) => session.id)
    .join()
}
