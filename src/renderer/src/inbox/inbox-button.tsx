/*
 * Shows a bell with the number of unread requests and toggles the inbox under it. The requests
 * come from a shared model; the only state kept here is where the bell was when it was pressed,
 * which also tells whether the inbox is open. Opening a request closes the inbox and hands its
 * session to the caller.
 */
import { Bell } from 'lucide-react'
import { useRef, useState } from 'react'
import { useInbox } from '../model/pushed/inbox'
import { IconButton } from '../ui/button'
import { SUBMENU_ATTRIBUTE } from '../ui/layers/close-on-outside'
import { Badge } from '../ui/marks/labels'
import { InboxPopover } from './inbox-popover'
import { badgeText } from './words'

interface InboxButtonProps {
  compact?: boolean
  onShowSession(sessionId: string): void
}

/** Says how many requests of sessions nobody has read, and opens them. */
export function InboxButton({ compact = false, onShowSession }: InboxButtonProps) {
  const requests = useInbox()
  const unread = requests.filter(request => !request.readAt).length
  const bell = useRef<HTMLButtonElement>(null)
  // Null means closed. The place is measured at the press, so an open inbox doesn't follow a bell
  // that moves.
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  // Gives "no unread requests" for 0, "1 unread request" for 1 and "3 unread requests" for 3.
  const count = unread === 0 ? 'no unread requests' : `${unread} unread request${unread === 1 ? '' : 's'}`
  return (
    <>
      <IconButton
        ref={bell}
        size={compact ? 'tiny' : 'medium'}
        title={`Inbox — ${count}`}
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        // A press on it closes the inbox by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'inbox' }}
        onClick={() => setAnchor(anchor ? null : bell.current!.getBoundingClientRect())}
      >
        <Bell size={compact ? 14 : 16} />
        {unread > 0 && (
          <Badge isUnread isOnCorner={compact ? 'small' : true}>
            {badgeText(unread)}
          </Badge>
        )}
      </IconButton>
      {anchor && (
        <InboxPopover
          anchor={anchor}
          requests={requests}
          onOpenRequest={({ sessionId }) => {
            // The inbox would otherwise stay open over the session that is being shown.
            setAnchor(null)
            onShowSession(sessionId)
          }}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}
