/*
 * Keeps the inbox requests for this window and hands them to components, whole or as the unread
 * ones of a session. While somebody reads, pushes and the answer to the first request both replace
 * the whole list. The unread ones are worked out from that list and are not stored.
 */
import { useMemo } from 'react'
import { createStore } from 'zustand/vanilla'
import type { InboxRequest } from '../../../../shared/organisation/inbox'
import { pushedStore } from './pushed-store'

/** What the sessions ask of the person, the newest first. */
const store = createStore<readonly InboxRequest[]>(() => [])

const publish = (requests: readonly InboxRequest[]) => store.setState(requests, true)

const { subscribe, useValue } = pushedStore(store, () => {
  const release = window.api.onInbox(publish)
  window.api
    .getInbox()
    .then(publish)
    .catch(error => console.warn('[sidebar] the inbox is not there:', error))
  return release
})

export { subscribe }

export function useInbox(): readonly InboxRequest[] {
  return useValue(list => list)
}

export function unreadFor(list: readonly InboxRequest[], sessionId: string): InboxRequest[] {
  return list.filter(request => request.sessionId === sessionId && !request.readAt)
}

export function useUnreadInboxFor(sessionId: string): readonly InboxRequest[] {
  const list = useInbox()
  // The filter makes a new array at each call; the memo keeps the same one until the list or the
  // session changes.
  return useMemo(() => unreadFor(list, sessionId), [list, sessionId])
}
