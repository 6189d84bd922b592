/*
 * Draws a conversation as a panel at the right of its row, with a head, the caller's children and
 * an edge to drag. `ThreadPanel` holds the chosen width, null for none, and `ResizeHandle` reports
 * changes to it: `onResize` merely redraws during a drag, while `onStore` also writes the width
 * under the key for the panel's kind. Keys pressed inside bubble up to the panel, so the handle
 * stops those that it uses itself.
 */
import { MessagesSquare, SquareArrowOutUpRight, X } from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { ThreadStatus } from '../../../../shared/conversation/threads'
import { Button, IconButton } from '../../ui/button'
import { composes } from '../../ui/input-method'
import { StatusWord } from '../../ui/marks/status-dot'
import { writesText } from '../composer/keys'
import { MEMO_HOST_ATTRIBUTE } from '../memo-hosts'
import {
  fittingWidth,
  PANEL_WIDTH_RANGE,
  readPanelWidth,
  widthAfterKey,
  writePanelWidth,
} from './panel-width'
import { ThreadName } from './thread-name'
import styles from './threads.module.css'

const STATUS_WORDS = { working: 'Working', waiting: 'Waiting for you', idle: 'Idle' }

/** Beside a chat stands a thread of it; beside other pages, any session. */
const KINDS = {
  thread: {
    name: 'Thread',
    storageKey: 'chat-thread-panel-width',
    resize: 'Resize thread panel',
    open: 'Open as session',
    openHint: 'Open as session',
    close: 'Close thread',
    closeHint: 'Close thread',
  },
  session: {
    name: 'Session',
    storageKey: 'session-peek-panel-width',
    resize: 'Resize session panel',
    open: 'Go to session',
    openHint: 'Go to the session (this tab goes behind)',
    close: 'Close session panel',
    closeHint: 'Close (Esc)',
  },
}

interface ThreadPanelProps {
  sessionId: string
  name: string
  status: ThreadStatus
  kind?: keyof typeof KINDS
  /** The person opened it to write there. */
  startsInBox?: boolean
  onClose(): void
  onOpenAsSession?(): void
  onRename?(name: string): Promise<boolean>
  /** More about the session, beside its name and its status. */
  titleEnd?: ReactNode
  statusEnd?: ReactNode
  children: ReactNode
}

/** A conversation at the right of what it belongs to. */
export function ThreadPanel({ sessionId, name, status, kind = 'thread', ...props }: ThreadPanelProps) {
  const words = KINDS[kind]
  const panel = useRef<HTMLElement>(null)
  // Read once, when the panel mounts. A stored width under 300 counts as none, and one above 960
  // becomes 960.
  const [width, setWidth] = useState(() => readPanelWidth(words.storageKey))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each session that comes takes the keyboard
  useEffect(() => {
    // A session's panel also begins in its message box when `composes()` answers true; a thread's
    // does so just on request.
    const startsInBox = props.startsInBox || (kind === 'session' && composes())
    // When the children hold no message box, `messageBoxIn` answers null and the panel itself
    // takes the focus, which its `tabIndex` of -1 allows.
    const start = (startsInBox && messageBoxIn(panel.current!)) || panel.current!
    start.focus({ preventScroll: true })
  }, [sessionId])
  const handleKey = (event: KeyboardEvent) => {
    // Keys from the fields inside arrive here too and must not move the focus. For the panel's
    // own, the focus moves while the key is going down and its default is left alone, so the typed
    // character lands in the box.
    const isOwn = event.target === panel.current
    // Whoever opens a conversation and writes, answers in it.
    if (isOwn && writesText(event)) messageBoxIn(panel.current!)?.focus()
    // An Escape that something inside has already used comes with its default prevented, and the
    // panel stays open.
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    // Keeps the same press from also closing something around the panel.
    event.stopPropagation()
    props.onClose()
  }
  return (
    <aside
      ref={panel}
      className={styles.panel}
      aria-label={`${words.name}: ${name}`}
      tabIndex={-1}
      data-kind={kind}
      {...(kind === 'thread' ? { [MEMO_HOST_ATTRIBUTE]: sessionId } : {})}
      data-session-peek={kind === 'session' || undefined}
      data-chosen-width={width !== null || undefined}
      style={{ '--chosen-width': `${width}px` } as CSSProperties}
      onKeyDown={handleKey}
    >
      <ResizeHandle
        label={words.resize}
        width={width}
        onResize={setWidth}
        onStore={width => {
          setWidth(width)
          writePanelWidth(words.storageKey, width)
        }}
      />
      <header className={styles.panelHead}>
        <MessagesSquare size={14} />
        <div className={styles.panelTitle}>
          <ThreadName key={sessionId} name={name} onRename={props.onRename} />
          {props.titleEnd}
        </div>
        <div className={styles.panelButtons}>
          {props.onOpenAsSession && (
            <Button
              kind="quiet"
              size="small"
              icon={kind === 'thread' && <SquareArrowOutUpRight size={14} />}
              title={words.openHint}
              onClick={props.onOpenAsSession}
            >
              {words.open}
            </Button>
          )}
          <IconButton size="small" title={words.closeHint} aria-label={words.close} onClick={props.onClose}>
            <X size={14} />
          </IconButton>
        </div>
        <div className={styles.panelStatus}>
          <StatusWord state={status}>{STATUS_WORDS[status]}</StatusWord>
          {props.statusEnd}
        </div>
      </header>
      {props.children}
    </aside>
  )
}

/**
 * The first textarea of a chat in the panel, or null when there is none, which both callers allow
 * for.
 */
const messageBoxIn = (panel: Element) => panel.querySelector<HTMLElement>('.chat-view textarea')

interface ResizeHandleProps {
  label: string
  width: number | null
  onResize(width: number): void
  /** Null for the width that a panel has by itself. */
  onStore(width: number | null): void
}

function ResizeHandle({ label, width, onResize, onStore }: ResizeHandleProps) {
  /** The panel's right edge stays where it is. */
  const drag = useRef<{ right: number; rowWidth: number; reached: number | null } | null>(null)
  // Finds the panel and its row by way of `parentElement`, so the handle has to remain a direct
  // child of the panel, and the panel one of the row.
  const measure = (handle: Element) => {
    const panel = handle.parentElement!
    const { right, width: drawn } = panel.getBoundingClientRect()
    return { right, drawn, rowWidth: panel.parentElement!.clientWidth }
  }
  const handle = useRef<HTMLDivElement>(null)
  // The width on the screen, for `aria-valuenow` while `width` is null. The effect below has no
  // dependency list and measures after each drawing; it comes to rest because setting the same
  // rounded number again changes nothing.
  const [drawn, setDrawn] = useState<number>()
  // Whoever hears it is told where it stands, also while nobody has chosen a width.
  useLayoutEffect(() => setDrawn(Math.round(measure(handle.current!).drawn)))
  const grab = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    // With the capture, moves and the release still reach the handle when the pointer has left it.
    event.currentTarget.setPointerCapture(event.pointerId)
    // The right edge and the row are measured once and hold for the whole drag. `reached` stays
    // null until the first move, which is how `letGo` tells a press from a drag.
    drag.current = { ...measure(event.currentTarget), reached: null }
  }
  const move = ({ clientX }: PointerEvent) => {
    // The pointer also moves over the handle without a press, and that must not resize.
    if (!drag.current) return
    const { right, rowWidth } = drag.current
    // The handle is at the left edge, so the width is the distance to the right one. With `right`
    // and the row both at 1200, a pointer at 700 gives 500; at 300 it asks for 900 and gets 822,
    // which leaves 360 for the chat and 18 for the gap.
    drag.current.reached = fittingWidth(right - clientX, rowWidth)
    onResize(drag.current.reached)
  }
  // Also runs when the browser cancels the pointer, and then stores the last width reached.
  // Storage is thus written once for a drag, not at each move.
  const letGo = () => {
    const reached = drag.current?.reached ?? null
    drag.current = null
    // A press alone, such as the two that drop the width, chooses none.
    if (reached !== null) onStore(reached)
  }
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    const { rowWidth, drawn } = measure(event.currentTarget)
    // Without a chosen width the step starts from the one drawn. From 500, the left arrow gives
    // 524 and the right one 476; Home asks for the widest that fits, End for the narrowest.
    const next = widthAfterKey(event.key, width ?? drawn, rowWidth)
    // Keys that don't resize go on to the panel, where Escape closes it.
    if (next === null) return
    event.preventDefault()
    event.stopPropagation()
    onStore(next)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      ref={handle}
      className={styles.handle}
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={PANEL_WIDTH_RANGE.min}
      aria-valuemax={PANEL_WIDTH_RANGE.max}
      aria-valuenow={width ?? drawn}
      tabIndex={0}
      title="Drag to resize · double-click to reset"
      onPointerDown={grab}
      onPointerMove={move}
      onPointerUp={letGo}
      onPointerCancel={letGo}
      onDoubleClick={() => onStore(null)}
      onKeyDown={handleKey}
    />
  )
}
