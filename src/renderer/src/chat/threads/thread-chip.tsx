/*
 * Sums up the threads of an answer in a chip and leads to them: a single one opens at once,
 * several open a list first. The list goes through a portal into the `.chat-view` around the chip
 * and is placed in two steps, hidden until its height is measured, then shown and given the focus.
 * `placeByChip` works out the place, and does so again when the window is resized or something in
 * the view scrolls.
 */
import { MessagesSquare } from 'lucide-react'
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { type ChatThread, threadDisplayName, threadStatus } from '../../../../shared/conversation/threads'
import { SUBMENU_ATTRIBUTE, useCloseOnOutside } from '../../ui/layers/close-on-outside'
import { StatusDot } from '../../ui/marks/status-dot'
import { useNow } from '../../ui/use-now'
import { PanelRow } from '../chips/chip-panel'
import { activityTime, repliesLabel, STATUS_WORDS, threadChipLabel } from './thread-groups'
import styles from './threads.module.css'

interface ThreadChipProps {
  threads: readonly ChatThread[]
  onOpen(childId: string): void
}

/** Under an answer: how the sessions are doing that went on from it. */
export function ThreadChip({ threads, onOpen }: ThreadChipProps) {
  const [isOpen, setIsOpen] = useState(false)
  const chip = useRef<HTMLButtonElement>(null)
  const now = useNow()
  const status = threadStatus(threads)
  const isList = threads.length > 1
  // With one thread left no list is drawn, but an `isOpen` that stayed true would bring it back
  // unasked as soon as a second thread came.
  if (!isList && isOpen) setIsOpen(false)
  const [first, ...others] = threadChipLabel(threads, now)
  return (
    <>
      <button
        ref={chip}
        type="button"
        className={styles.chip}
        aria-label={`Open ${threads.length} ${isList ? 'threads' : 'thread'}`}
        aria-expanded={isList ? isOpen : undefined}
        {...{ [SUBMENU_ATTRIBUTE]: isOpen || undefined }}
        onClick={() => (isList ? setIsOpen(!isOpen) : onOpen(threads[0]!.childId))}
      >
        <MessagesSquare size={14} />
        <StatusDot state={status} ring={status === 'waiting'} title={STATUS_WORDS[status]} />
        <span className="truncate">
          <b>{first}</b>
          {others.map(part => ` · ${part}`)}
        </span>
      </button>
      {isOpen && isList && (
        <ThreadList
          threads={threads}
          chip={chip.current!}
          now={now}
          onOpen={childId => {
            setIsOpen(false)
            onOpen(childId)
          }}
          onClose={() => {
            setIsOpen(false)
            // Closing gives the focus back to the chip, since the focused row is gone. Choosing a
            // thread doesn't, and leaves the focus to what opens.
            chip.current?.focus()
          }}
        />
      )}
    </>
  )
}

interface ThreadListProps {
  threads: readonly ChatThread[]
  chip: HTMLElement
  now: number
  onOpen(childId: string): void
  onClose(): void
}

/** Over the chat, and inside it wherever its chip stands. */
function ThreadList({ threads, chip, now, onOpen, onClose }: ThreadListProps) {
  // The chip has to stand inside a `.chat-view`: the list is put into that element, and its place
  // is counted from that element's edges.
  const view = chip.closest<HTMLElement>('.chat-view')!
  const list = useCloseOnOutside(onClose)
  const [place, setPlace] = useState<CSSProperties>({ visibility: 'hidden' })
  useLayoutEffect(() => {
    const put = () => setPlace(placeByChip(view, chip, list.current!.scrollHeight))
    put()
    window.addEventListener('resize', put)
    // Scroll events don't bubble, so it takes the capturing phase to hear those of the scrolling
    // elements inside the view. Removing the listener needs the same `true`.
    view.addEventListener('scroll', put, true)
    return () => {
      window.removeEventListener('resize', put)
      view.removeEventListener('scroll', put, true)
    }
  }, [view, chip, list])
  // `placeByChip` answers no `visibility`, so its absence means that the list has been measured
  // and can be seen.
  const isPlaced = place.visibility === undefined
  useEffect(() => {
    // A hidden button can't take the focus, hence the wait for the place. `isPlaced` stays true at
    // later placements, so scrolling doesn't pull the focus back to the first row.
    if (isPlaced) list.current!.querySelector('button')!.focus()
  }, [isPlaced, list])
  return createPortal(
    <div ref={list} className={styles.list} role="dialog" aria-label="Threads from this reply" style={place}>
      {threads.map(thread => (
        <PanelRow
          key={thread.childId}
          icon={
            <StatusDot
              state={thread.status}
              ring={thread.status === 'waiting'}
              title={STATUS_WORDS[thread.status]}
            />
          }
          title={thread.name}
          detail={[
            repliesLabel([thread]),
            STATUS_WORDS[thread.status],
            activityTime(thread.lastActivityAt, now),
          ]
            .filter(Boolean)
            .join(' · ')}
          onClick={() => onOpen(thread.childId)}
        >
          {threadDisplayName(thread.name)}
        </PanelRow>
      ))}
    </div>,
    view,
  )
}

const WIDTH_PX = 340
const HEIGHT_PX = 320
const MARGIN_PX = 8
const GAP_PX = 6

function placeByChip(view: HTMLElement, chip: HTMLElement, naturalHeight: number): CSSProperties {
  const around = view.getBoundingClientRect()
  const { left, top, bottom } = chip.getBoundingClientRect()
  // What is left between the two margins; 0 rather than a negative size in a view of less than 16
  // px.
  const room = (size: number) => Math.max(0, size - 2 * MARGIN_PX)
  const width = Math.min(WIDTH_PX, room(around.width))
  const maxHeight = Math.min(HEIGHT_PX, room(around.height))
  const height = Math.min(naturalHeight, maxHeight)
  const below = bottom - around.top + GAP_PX
  // Below the chip if the list fits there, else above it. In a view 600 high with a chip from 500
  // to 524 and a list of 200, `below` is 530 and would end at 730, past 592, so the list goes to
  // 500 - 6 - 200 = 294.
  const wanted = below + height <= around.height - MARGIN_PX ? below : top - around.top - GAP_PX - height
  // The far edge is applied first and the near one last, so when both can't be kept the list
  // begins at the margin of 8.
  const inside = (at: number, size: number, available: number) =>
    Math.max(MARGIN_PX, Math.min(at, available - size - MARGIN_PX))
  return {
    width,
    maxHeight,
    left: inside(left - around.left, width, around.width),
    top: inside(wanted, height, around.height),
  }
}
