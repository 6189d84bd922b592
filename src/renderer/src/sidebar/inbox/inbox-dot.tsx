/*
 * Shows a dot for a session's unread inbox requests, with a tooltip that is built apart from the
 * component so that it can be tested without rendering.
 */
import type { InboxRequest } from '../../../../shared/organisation/inbox'
import { useUnreadInboxFor } from '../../model/pushed/inbox'
import { StatusDot } from '../../ui/marks/status-dot'

/** Marks a session that raised requests which nobody has read. */
export function InboxDot({ sessionId }: { sessionId: string }) {
  const unread = useUnreadInboxFor(sessionId)
  if (unread.length === 0) return null
  return <StatusDot state="request" ring title={inboxDotTitle(unread)} />
}

/**
 * Quotes the first entry, so the list has to come newest first. The dot returns early on an empty
 * list, which would otherwise read as 0 requests.
 */
export function inboxDotTitle(unread: readonly Pick<InboxRequest, 'text'>[]): string {
  const text = unread[0]?.text ?? ''
  return unread.length === 1
    ? `Waiting for you: ${text}`
    : `${unread.length} requests waiting — latest: ${text}`
}
