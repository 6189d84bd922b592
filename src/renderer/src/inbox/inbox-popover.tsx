/*
 * Lists the requests in a dialog under the bell, drawn into the body of the page. Unread ones come
 * first, together with a read one whose reply is still being written; the other read ones wait
 * behind a fold. At most one row has its reply box open, and that choice is held here. The
 * requests themselves are not changed here: buttons ask window.api, and the result arrives as new
 * props. The keyboard moves into the dialog when it opens and is handed back when it closes.
 */
import { CheckCheck, ChevronDown, ChevronRight, Trash2 } from 'lucide-react'
import { useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { InboxRequest } from '../../../shared/organisation/inbox'
import { useWindow } from '../model/model'
import { useAgentPendingVersion } from '../model/session-view/agent-sessions'
import { Button } from '../ui/button'
import { draftOwners, readDraftText } from '../ui/drafts'
import { useCloseOnPressOutside } from '../ui/layers/close-on-outside'
import { returnKeyboardFrom, useKeyLayer } from '../ui/layers/keyboard'
import { useOnePress } from '../ui/one-press'
import { Popover } from '../ui/places'
import { inNextRow, useKeptKeyboard } from '../ui/rows/kept-keyboard'
import styles from './inbox.module.css'
import { InboxRow, tell } from './inbox-row'
import { locate } from './words'

/**
 * In pixels, as are the next three. A narrow window makes the popover narrower than this.
 */
const POPOVER_WIDTH = 360
const VIEWPORT_MARGIN = 8
const GAP_PX = 4
/**
 * Wins over the room that is left: in a window 600 px high with the popover's top at 500, 92 px
 * remain, but the limit stays at 160.
 */
const LEAST_HEIGHT = 160

interface InboxPopoverProps {
  /** The bell, as it was when it was pressed. */
  anchor: DOMRect
  /** The newest first. */
  requests: readonly InboxRequest[]
  onOpenRequest(request: InboxRequest): void
  onClose(): void
}

/** What the sessions ask of the person: to read, to answer, to look into. */
export function InboxPopover({ anchor, requests, onOpenRequest, onClose }: InboxPopoverProps) {
  // Who looked something up goes on with the reply.
  const [replyingId, setReplyingId] = useState(() => draftOwners('inbox').at(-1) ?? null)
  const [isReadOpen, setIsReadOpen] = useState(false)
  const panel = useCloseOnPressOutside(onClose)
  // Answers true only for an Escape it has used. While text is being composed, Escape belongs to
  // the input method and must close nothing.
  useKeyLayer(({ key, isComposing, target }) => {
    if (key !== 'Escape' || isComposing) return false
    // The first Escape leaves the reply, the next one the inbox.
    if (target instanceof HTMLTextAreaElement && panel.current!.contains(target)) setReplyingId(null)
    else onClose()
    return true
  })
  // The holder has to be read before the focus moves, or the inbox would note itself as the place
  // to return to. A reply box that is open from the start still gets the keyboard, because its own
  // effect is a passive one and runs after this layout effect.
  useLayoutEffect(() => {
    const holder = document.activeElement
    const inbox = panel.current!
    inbox.focus({ preventScroll: true })
    return () => returnKeyboardFrom(inbox, holder)
  }, [panel])

  const keyboard = useKeptKeyboard(inNextRow('article'))
  // Once a request is read, the next one comes under the pointer.
  const onePress = useOnePress<HTMLDivElement>()

  const workspaces = useWindow(model => model.workspaces)
  const linkSchemes = useWindow(({ settings }) => settings.terminalLinkSchemes)
  // Called for the renders it causes; its value isn't used.
  useAgentPendingVersion()
  // Read once for each render, so that the ages in all rows are measured from the same moment.
  const now = Date.now()
  // Serves both lists. As there is a single replying id, opening one reply closes the other, and
  // onReply(false) clears it.
  const rowsOf = (list: readonly InboxRequest[]) =>
    list.map(request => (
      <InboxRow
        key={request.id}
        request={request}
        place={locate(workspaces, request.sessionId)}
        now={now}
        linkSchemes={linkSchemes}
        isReplying={request.id === replyingId}
        onReply={isOpen => setReplyingId(isOpen ? request.id : null)}
        onOpen={() => onOpenRequest(request)}
      />
    ))
  const unread = requests.filter(request => !request.readAt)
  // What is being answered stays in place when it is read elsewhere.
  const isAnswered = ({ id }: InboxRequest) => id === replyingId && readDraftText(`inbox:${id}`) !== ''
  // Decides between the two lists, so a request is in exactly one of them. With three requests,
  // two of them read and one of those being answered with text in its draft, the upper list has
  // two and the fold says "Read (1)".
  const isFolded = (request: InboxRequest) => request.readAt !== undefined && !isAnswered(request)
  const read = requests.filter(isFolded)
  // With nothing to fold there is no fold, and so no "Clear read" either.
  const fold = read.length > 0 && (
    <ReadFold count={read.length} isOpen={isReadOpen} onToggle={() => setIsReadOpen(!isReadOpen)} />
  )
  return createPortal(
    <div
      ref={panel}
      className={styles.place}
      style={placeUnder(anchor)}
      role="dialog"
      aria-label="Inbox"
      tabIndex={-1}
      data-inbox-popover
      {...keyboard}
      // What lies around the bell would take these from the fields in it.
      onMouseDown={event => event.stopPropagation()}
      onContextMenu={event => event.stopPropagation()}
    >
      <Popover
        title="Inbox"
        note={unread.length > 0 && `· ${unread.length} unread`}
        className={styles.inbox}
        {...onePress}
        action={
          <Button
            kind="quiet"
            size="small"
            icon={<CheckCheck size={14} />}
            disabled={unread.length === 0}
            onClick={() => tell(window.api.markInboxAllRead())}
          >
            Mark all read
          </Button>
        }
      >
        {rowsOf(requests.filter(request => !isFolded(request)))}
        {fold}
        {unread.length === 0 && (
          <p className={styles.note}>
            {requests.length === 0 ? 'No requests.' : 'No unread requests.'} When a session needs you — a
            sign-in, a review, a question — it shows up here.
          </p>
        )}
        {isReadOpen && rowsOf(read)}
      </Popover>
    </div>,
    document.body,
  )
}

/**
 * Starts at the bell's left edge but keeps the margin on both sides. In a window 1000 px wide, a
 * bell at 900 gives a width of 360 and a left of min(900, 1000 - 360 - 8) = 632. In one of 300 px
 * the width shrinks to 284 and the left becomes 8.
 */
function placeUnder({ left, bottom }: DOMRect) {
  const { innerWidth, innerHeight } = window
  const width = Math.min(POPOVER_WIDTH, innerWidth - 2 * VIEWPORT_MARGIN)
  const top = bottom + GAP_PX
  return {
    width,
    left: Math.min(Math.max(left, VIEWPORT_MARGIN), innerWidth - width - VIEWPORT_MARGIN),
    top,
    maxHeight: Math.max(LEAST_HEIGHT, innerHeight - top - VIEWPORT_MARGIN),
  }
}

interface ReadFoldProps {
  count: number
  isOpen: boolean
  onToggle(): void
}

/**
 * The count is that of the folded requests, so a read one that is still being answered isn't in
 * it.
 */
function ReadFold({ count, isOpen, onToggle }: ReadFoldProps) {
  const Arrow = isOpen ? ChevronDown : ChevronRight
  return (
    <div className={styles.fold}>
      <Button
        kind="quiet"
        size="small"
        icon={<Arrow size={14} />}
        aria-expanded={isOpen}
        onClick={onToggle}
      >{`Read (${count})`}</Button>
      <Button
        kind="quiet"
        size="small"
        icon={<Trash2 size={14} />}
        title="Remove every read request — unread ones stay"
        onClick={() => tell(window.api.clearInboxRead())}
      >
        Clear read
      </Button>
    </div>
  )
}
