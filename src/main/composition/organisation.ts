import { ChecklistStore } from '../organisation/checklist-store'
import { InboxStore } from '../organisation/inbox-store'
import { RecentSessions } from '../organisation/recent-sessions'
import { SessionFolders } from '../organisation/session-folders'
import { SessionRelations } from '../organisation/session-relations'
import { SessionTabs } from '../organisation/session-tabs'
import { registerViewRequests } from '../organisation/view-requests'
import { storedSessionIds } from '../records/store'
import type { Services } from './services'

export interface Organisation {
  recentSessions: RecentSessions
  sessionTabs: SessionTabs
  checklists: ChecklistStore
  /** Drops what belongs to sessions that are gone. */
  prune(): void
}

export function composeOrganisation(services: Services): Organisation {
  const { store, messages } = services
  const recentSessions = new RecentSessions(store)
  const sessionTabs = new SessionTabs(store)
  const relations = new SessionRelations()
  const folders = new SessionFolders()
  const inbox = new InboxStore()
  const checklists = new ChecklistStore()

  registerViewRequests(messages, recentSessions, sessionTabs, id =>
    services.controlApi.service.revealSession(id),
  )
  messages.handle('getSessionRelations', () => relations.list())
  messages.handle('getSessionFolders', () => folders.list())
  messages.handle('getInbox', () => inbox.list())
  messages.handle('getChecklists', () => checklists.list())

  const prune = () => {
    const ids = storedSessionIds(store)
    recentSessions.prune(ids)
    sessionTabs.prune(ids)
  }
  return { recentSessions, sessionTabs, checklists, prune }
}
