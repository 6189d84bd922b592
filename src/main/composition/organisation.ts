import { type ChatThreadSources, chatThreadParentIds } from '../organisation/chat-threads'
import { ChecklistStore } from '../organisation/checklist-store'
import { InboxStore } from '../organisation/inbox-store'
import { RecentSessions } from '../organisation/recent-sessions'
import {
  registerChecklistRequests,
  registerInboxRequests,
  registerRelationRequests,
  registerSessionFolderRequests,
  registerThreadRequests,
  registerViewRequests,
} from '../organisation/requests'
import { SessionFolders } from '../organisation/session-folders'
import { SessionRelations } from '../organisation/session-relations'
import { SessionTabs } from '../organisation/session-tabs'
import { ThreadWatch } from '../organisation/thread-watch'
import { storedSessionIds, storedWorkspaces } from '../records/store'
import type { Services } from './services'

export interface Organisation {
  relations: SessionRelations
  folders: SessionFolders
  inbox: InboxStore
  checklists: ChecklistStore
  threadWatch: ThreadWatch
  /** However a session ended, nothing here names it any more. */
  forgetSession(sessionId: string): void
  /** Drops what belongs to sessions and workspaces that are gone. */
  prune(): void
}

interface OrganisationNeeds extends Pick<Services, 'store' | 'messages' | 'terminals'> {
  revealSession(id: string): void
}

export function composeOrganisation({
  store,
  messages,
  terminals,
  revealSession,
}: OrganisationNeeds): Organisation {
  const { broadcast } = messages
  let threadParents: ReadonlySet<string> = new Set()
  const relations = new SessionRelations(store, shown => {
    threadParents = chatThreadParentIds(shown)
    broadcast('sessionRelations', shown)
  })
  threadParents = chatThreadParentIds(relations.list())
  const folders = new SessionFolders(store)
  const recentSessions = new RecentSessions(store)
  const sessionTabs = new SessionTabs(store)
  const inbox = new InboxStore(store, requests => broadcast('inbox', requests))
  const checklists = new ChecklistStore(store, all => broadcast('checklists', all))

  registerRelationRequests(messages, relations)
  registerSessionFolderRequests(messages, folders)
  registerInboxRequests(messages, inbox)
  registerChecklistRequests(messages, checklists)
  registerViewRequests(messages, recentSessions, sessionTabs, revealSession)
  const threads: ChatThreadSources = {
    relations: () => relations.list(),
    sessions: () =>
      storedWorkspaces(store).flatMap(workspace =>
        workspace.sessions.map(({ id, name }) => ({ id, name, workspaceName: workspace.name })),
      ),
    screen: terminals.mirror,
  }
  const threadWatch = new ThreadWatch(
    () => threadParents,
    threads,
    () => broadcast('allChatThreadsChanged'),
  )
  messages.pages.on('gone', pageId => threadWatch.forgetPage(pageId))
  registerThreadRequests(messages, () => threadParents, threads, threadWatch)

  const ofSessions = [relations, recentSessions, sessionTabs, inbox]
  return {
    relations,
    folders,
    inbox,
    checklists,
    threadWatch,
    forgetSession: id => {
      for (const part of ofSessions) part.forget(id)
    },
    prune: () => {
      const ids = storedSessionIds(store)
      for (const part of ofSessions) part.prune(ids)
      checklists.prune(new Set(storedWorkspaces(store).map(({ id }) => id)))
    },
  }
}
