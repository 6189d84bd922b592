import { create } from 'zustand'
import { changeModel, readModel } from '../../model/model'
import { hasTabs, readSessionTabs } from '../../model/tabs/session-tabs'
import { renameInPlace } from '../../sidebar/reveal-session'

/** The session whose name is being edited in its tab. */
export const useRenamedTab = create<{ id: string | null }>(() => ({ id: null }))
export const renameTab = (id: string | null) => useRenamedTab.setState({ id })

/** Edits a session's name where it can be seen: in its row, or with the sidebar hidden in its tab. */
export function renameSession(sessionId: string): void {
  const model = readModel()
  if (!model.isSidebarOpen && hasTabs(model) && readSessionTabs().ids.includes(sessionId)) {
    renameTab(sessionId)
  } else {
    changeModel({ isSidebarOpen: true })
    renameInPlace(sessionId)
  }
}
