/*
 * Builds what orders sessions for people: relations, folders, tabs, the inbox, checklists and
 * threads. The stores report their changes through callbacks, which broadcast them to the pages
 * and refresh what is derived from them, such as the thread lists and the badge. When a session
 * ends, or records are cleaned up, the parts that name sessions are told together.
 */
import { ChecklistStore } from '../organisation/checklist-store'
import { FirstTerminal } from '../organisation/first-terminal'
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
import { type ThreadConversations, ThreadLists } from '../organisation/thread-lists'
import { ThreadWatch } from '../organisation/thread-watch'
import { storedSessionIds, storedWorkspaces } from '../records/store'
import type { Services } from './services'

export interface Organisation {
  relations: SessionRelations
  folders: SessionFolders
  inbox: InboxStore
  checklists: ChecklistStore
  /** Puts the number of unread requests on the application's icon. */
  showUnread(): void
  threads: ThreadLists
  threadWatch: ThreadWatch
  recentSessions: RecentSessions
  firstTerminal: FirstTerminal
  /** However a session ended, nothing here names it any more. */
  forgetSession(sessionId: string): void
  /** Drops what belongs to sessions and workspaces that are gone. */
  prune(): void
}

interface OrganisationNeeds
  extends Pick<Services, 'desktop' | 'store' | 'messages' | 'terminals' | 'status'> {
  revealSession(id: string): void
  conversations: ThreadConversations
}

export function composeOrganisation({
  desktop,
  store,
  messages,
  terminals,
  status,
  revealSession,
  conversations,
}: OrganisationNeeds): Organisation {
  const { broadcast } = messages
  // `threads` and `threadWatch` are created further down, so this callback must not run while
  // `SessionRelations` is being constructed. The lists hear of the change before the watch
  // refreshes, because the watch reads from them.
  const relations = new SessionRelations(store, shown => {
    threads.relationsChanged(shown)
    broadcast('sessionRelations', shown)
    threadWatch.refresh()
  })
  const folders = new SessionFolders(store)
  const recentSessions = new RecentSessions(store)
  const sessionTabs = new SessionTabs(store)
  const firstTerminal = new FirstTerminal(store, sessionTabs, terminals.host)
  // Tied to the saving of the scrollback, so the first terminal's size is kept whenever that is
  // written.
  terminals.scrollback.on('saved', () => firstTerminal.keepSize())
  // `showUnread` is declared just below, so the inbox may report changes only after it has been
  // built.
  const inbox = new InboxStore(store, requests => {
    broadcast('inbox', requests)
    showUnread()
  })
  // Zero becomes an empty text rather than "0": 3 unread give "3", none give "".
  const showUnread = () => desktop.notifications.setBadge(String(inbox.unreadCount() || ''))
  const checklists = new ChecklistStore(store, all => broadcast('checklists', all))

  registerRelationRequests(messages, relations)
  registerSessionFolderRequests(messages, folders)
  registerInboxRequests(messages, inbox)
  registerChecklistRequests(messages, checklists)
  registerViewRequests(messages, recentSessions, sessionTabs, revealSession)
  const threads = new ThreadLists(
    {
      // Relations, sessions and their activity are read when a list is made, so a renamed session
      // shows its present name.
      relations: () => relations.list(),
      sessions: () =>
        storedWorkspaces(store).flatMap(workspace =>
          workspace.sessions.map(({ id, name }) => ({ id, name, workspaceName: workspace.name })),
        ),
      screen: {
        activity: id => status.activities.readForPeople(id).state,
        lastOutputAt: id => terminals.mirror.lastOutputAt(id),
      },
    },
    conversations,
  )
  const threadWatch = new ThreadWatch({
    lists: threads,
    // Goes only to the page that watches, not to all of them.
    onThreadsChanged: (sessionId, pageId) => messages.tell(pageId, 'chatThreadsChanged', { sessionId }),
    onListChanged: pageId => messages.tell(pageId, 'allChatThreadsChanged'),
  })
  // Without this, the watch would go on for pages that no longer exist.
  messages.pages.on('gone', pageId => threadWatch.forgetPage(pageId))
  registerThreadRequests(messages, threads, threadWatch)

  // A new store that names sessions belongs in this list, or both `forgetSession` and `prune` pass
  // it by.
  const ofSessions = [relations, recentSessions, sessionTabs, inbox]
  return {
    relations,
    folders,
    inbox,
    checklists,
    showUnread,
    threads,
    threadWatch,
    recentSessions,
    firstTerminal,
    forgetSession: id => {
      for (const part of ofSessions) part.forget(id)
    },
    // The ids are read once, so all parts are pruned against the same set. Checklists belong to
    // workspaces and are therefore compared with the workspace ids.
    prune: () => {
      const ids = storedSessionIds(store)
      for (const part of ofSessions) part.prune(ids)
      checklists.prune(new Set(storedWorkspaces(store).map(({ id }) => id)))
    },
  }
}
