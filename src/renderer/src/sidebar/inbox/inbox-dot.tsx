import type { InboxRequest } from '../../../../shared/organisation/inbox'
import { useUnreadInboxFor } from '../../model/pushed/inbox'
import styles from './inbox-dot.module.css'

/** Marks a session that raised requests which nobody has read. */
export function InboxDot({ sessionId }: { sessionId: string }) {
  const unread = useUnreadInboxFor(sessionId)
  if (unread.length === 0) return null
  const title = inboxDotTitle(unread)
  return <span className={styles.dot} role="img" title={title} aria-label={title} />
}

export function inboxDotTitle(unread: readonly Pick<InboxRequest, 'text'>[]): string {
  const text = unread[0]?.text ?? ''
  return unread.length === 1
    ? `Waiting for you: ${text}`
    : `${unread.length} requests waiting — latest: ${text}`
}
