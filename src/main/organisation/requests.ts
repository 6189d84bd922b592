/*
 * Registers the handlers through which windows read and change relations, folders, the inbox,
 * checklists, threads and the person's own view. A handler narrows what the page sent, then hands
 * it to the object that its register function was given, whose return value usually becomes the
 * answer; no state is held here. Input of the wrong type is mostly answered with a plain false,
 * null or empty list, so a page can't tell it from a change that found nothing to do. Thread
 * subscriptions are keyed by the page that asks.
 */
import type { WindowRequests } from '../../bridge/types'
import { checkChecklistInput, checkItemTexts, cleanText } from '../../shared/organisation/checklists'
import { isRecord } from '../disk/json-record'
import type { ChecklistStore } from './checklist-store'
import type { InboxStore } from './inbox-store'
import type { RecentSessions } from './recent-sessions'
import type { SessionFolders } from './session-folders'
import type { SessionRelations } from './session-relations'
import type { SessionTabs } from './session-tabs'
import type { ThreadLists } from './thread-lists'
import type { ThreadWatch } from './thread-watch'

/** What ties sessions together, as the windows ask for it. Whatever a page sends, only ids that are text get through. */
export function registerRelationRequests(requests: WindowRequests, relations: SessionRelations): void {
  requests.handle('getSessionRelations', () => relations.list())
  // The check must stand first: && stops at an id that isn't text, and the relations stay
  // untouched. False also comes back for a session paired with itself and for a pair that is
  // already shown.
  requests.handle('addSessionRelation', (_, from, to) => areTexts(from, to) && relations.add(from, to))
  requests.handle('removeSessionRelation', (_, a, b) => areTexts(a, b) && relations.remove(a, b))
}

export function registerSessionFolderRequests(requests: WindowRequests, folders: SessionFolders): void {
  // Null means that no array came, which callers answer with false. Inside an array, entries that
  // aren't text are dropped and the rest still count: ['a', 7] becomes ['a'].
  const texts = (ids: unknown) => (Array.isArray(ids) ? ids.filter(isText) : null)
  requests.handle('getSessionFolders', () => folders.list())
  // The name goes on as it came, because the folders treat anything but text as no name and answer
  // null, or false when renaming.
  requests.handle('createSessionFolder', (_, name) => folders.create(name))
  requests.handle('renameSessionFolder', (_, id, name) => folders.rename(id, name))
  requests.handle('removeSessionFolder', (_, id) => isText(id) && folders.remove(id))
  requests.handle('setSessionFoldersExpanded', (_, ids, expanded) => {
    const wanted = texts(ids)
    // Only a literal true expands; a missing value collapses. When no id matches a folder, nothing
    // is written and the answer is false.
    return wanted !== null && folders.setExpanded(wanted, expanded === true)
  })
  requests.handle('reorderSessionFolders', (_, ids) => {
    const wanted = texts(ids)
    return wanted !== null && folders.reorder(wanted)
  })
  // A folder id that isn't text counts as null, which takes the session out of its folder. A text
  // that no folder has as its id is refused with false.
  requests.handle('moveSessionToSessionFolder', (_, sessionId, folderId) =>
    folders.moveSession(sessionId, isText(folderId) ? folderId : null),
  )
}

export function registerInboxRequests(requests: WindowRequests, inbox: InboxStore): void {
  requests.handle('getInbox', () => inbox.list())
  requests.handle('markInboxRead', (_, id) => void inbox.markRead(id))
  requests.handle('markInboxAllRead', () => void inbox.markAllRead())
  requests.handle('clearInboxRead', () => inbox.clearRead())
}

export function registerChecklistRequests(requests: WindowRequests, checklists: ChecklistStore): void {
  requests.handle('getChecklists', () => checklists.list())
  requests.handle('createChecklist', (_, title, workspaceId) => {
    // The title! below relies on this check, called with true, to leave a title in the value. A
    // patch is checked with false and may come without one.
    const checked = checkChecklistInput({ title }, true)
    if (!checked.ok) return null
    // Without a usable workspace id the key is left out altogether, so the checklist is made
    // without a project.
    const project = isText(workspaceId) && workspaceId !== '' ? { workspaceId } : {}
    const made = checklists.create({ title: checked.value.title!, ...project, client: 'app' })
    return made?.checklist.id ?? null
  })
  requests.handle('updateChecklist', (_, id, patch) => {
    if (!isText(id) || !isRecord(patch)) return false
    const checked = checkChecklistInput(patch, false)
    if (!checked.ok) return false
    const { workspaceId } = patch
    // Three cases stay apart: a text is sent as the new workspace, null or an empty text is sent
    // as null, and anything else, such as a missing key, leaves workspaceId out of the patch.
    const project = isText(workspaceId) || workspaceId === null ? { workspaceId: workspaceId || null } : {}
    return checklists.update(id, { ...checked.value, ...project }) !== null
  })
  requests.handle('removeChecklist', (_, id) => isText(id) && checklists.remove(id))

  requests.handle('addChecklistItem', (_, id, text) => {
    const checked = checkItemTexts(text)
    // The checked value is an array, so one request can add several items. When it is empty the
    // answer is false and the store isn't asked.
    if (!isText(id) || !checked.ok || checked.value.length === 0) return false
    return checklists.addItems(id, checked.value) !== null
  })
  requests.handle('updateChecklistItem', (_, id, itemId, patch) => {
    if (!areTexts(id, itemId) || !isRecord(patch)) return false
    // Spreading an empty text further down adds no key, so a patch can't blank an item: { text: 5,
    // done: true } sends only { done: true }.
    const text = isText(patch.text) ? cleanText(patch.text) : ''
    const done = typeof patch.done === 'boolean' ? { done: patch.done } : {}
    return checklists.updateItem(id, itemId, { ...(text && { text }), ...done }) !== null
  })
  requests.handle(
    'removeChecklistItem',
    (_, id, itemId) => areTexts(id, itemId) && checklists.removeItem(id, itemId) !== null,
  )
}

/** Reply threads in chats and in the list of all. */
export function registerThreadRequests(
  requests: WindowRequests,
  lists: ThreadLists,
  watch: ThreadWatch,
): void {
  requests.handle('getChatThreads', (_, id) => (isText(id) ? lists.of(id) : []))
  // The page comes from the handler's context and not from its arguments, so a page subscribes for
  // itself. An id that isn't text is ignored without an answer.
  requests.handle('subscribeChatThreads', ({ pageId }, id) => {
    if (isText(id)) watch.watch(pageId, id)
  })
  requests.handle('unsubscribeChatThreads', ({ pageId }, id) => {
    if (isText(id)) watch.unwatch(pageId, id)
  })
  // Only a literal false leaves the quotes out. That spares reading the parents' conversations for
  // them.
  requests.handle('getAllChatThreads', (_, quotes) => lists.all(quotes !== false))
  requests.handle('subscribeAllChatThreads', ({ pageId }) => watch.watchList(pageId))
  requests.handle('unsubscribeAllChatThreads', ({ pageId }) => watch.unwatchList(pageId))
}

/** The sessions that the person looks at. */
export function registerViewRequests(
  requests: WindowRequests,
  recentSessions: RecentSessions,
  sessionTabs: SessionTabs,
  /** Lists a background session like any other, now that the person has seen it. */
  revealSession: (sessionId: string) => void,
): void {
  requests.handle('getRecentSessions', () => recentSessions.list())
  // An empty id would take up one of the limited places in the list. Revealing follows even when
  // the session is already in front and the list isn't written again.
  requests.handle('pushRecentSession', (_, id: unknown) => {
    if (!isText(id) || id === '') return
    recentSessions.push(id)
    revealSession(id)
  })
  requests.handle('getSessionTabs', () => sessionTabs.get())
  // The state is passed on as it came, since SessionTabs normalizes it before storing and again
  // when reading.
  requests.handle('setSessionTabs', (_, state) => sessionTabs.set(state))
}

/**
 * Lets the empty text through, so handlers that can't use one test for it themselves. The
 * functions above may use this constant because they read it only when they are called.
 */
const isText = (value: unknown): value is string => typeof value === 'string'

const areTexts = (...values: unknown[]) => values.every(isText)
