import { sessionsInSidebarOrder } from '../../../shared/organisation/sidebar-order'
import { sortedWorkspaces } from '../model/display-order'
import { follow, type WindowModel } from '../model/model'
import { onScreenSessionIds, viewedSessionId } from '../model/on-screen'
import { applyOpenInChat } from '../model/session-view/view-modes'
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

  if (!isMainAppWindow) return
  follow(
    model => onScreenSessionIds(model).join(),
    key => api.setOnScreenSessions(idsIn(key)),
  )
  follow(sidebarOrderKey, key => {
    if (key !== null) api.reportSidebarSessionOrder(idsIn(key))
  })
}

const idsIn = (key: string) => (key === '' ? [] : key.split(','))

function sidebarOrderKey(model: WindowModel): string | null {
  if (!model.sessionsRestored) return null
  const { showWorktrees = true, showPlayground = true } = model.settings
  return sessionsInSidebarOrder(sortedWorkspaces(model), model.folders, showWorktrees, showPlayground)
    .map(({ session }) => session.id)
    .join()
}
