/*
 * Draws a session beside a page's content, with a head, a status and a handle for its width. The
 * panel owns the width and the handle only reports to it: a drag redraws with each move, while its
 * release, a resizing key or a double-click also stores the result. Each new session id moves the
 * focus to the panel, so its Escape handling works at once.
 */
import { X } from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react'
import type { ThreadStatus } from '../../../../shared/conversation/threads'
import { Button, IconButton } from '../../ui/button'
import { StatusWord } from '../../ui/marks/status-dot'
import {
  fittingWidth,
  PANEL_WIDTH_RANGE,
  readPanelWidth,
  widthAfterKey,
  writePanelWidth,
} from './panel-width'
import { ThreadName } from './thread-name'
import styles from './thread-panel.module.css'

const STATUS_WORDS = { working: 'Working', waiting: 'Waiting for you', idle: 'Idle' }

const WIDTH_KEY = 'session-peek-panel-width'

interface ThreadPanelProps {
  sessionId: string
  name: string
  status: ThreadStatus
  onClose(): void
  onOpenAsSession(): void
  onRename(name: string): Promise<boolean>
  /** More about the session, beside its name and its status. */
  titleEnd?: ReactNode
  statusEnd?: ReactNode
  children: ReactNode
}

/** A session at the right of a page. */
export function ThreadPanel({ sessionId, name, status, ...props }: ThreadPanelProps) {
  const panel = useRef<HTMLElement>(null)
  // Null means that no width was chosen: `data-chosen-width` is left off then, and the handle has
  // no current value to announce.
  const [width, setWidth] = useState(() => readPanelWidth(WIDTH_KEY))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each session that comes takes the keyboard
  useEffect(() => panel.current!.focus({ preventScroll: true }), [sessionId])
  const handleKey = (event: KeyboardEvent) => {
    // Something inside that has used Escape for itself marks the event as handled, and the panel
    // stays open.
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    // Keeps handlers further out from acting on the same press.
    event.stopPropagation()
    props.onClose()
  }
  return (
    <aside
      ref={panel}
      className={styles.panel}
      aria-label={`Session: ${name}`}
      tabIndex={-1}
      data-session-peek
      data-chosen-width={width !== null || undefined}
      style={{ '--chosen-width': `${width}px` } as CSSProperties}
      onKeyDown={handleKey}
    >
      <ResizeHandle
        label="Resize session panel"
        width={width}
        onResize={setWidth}
        onStore={width => {
          // The state changes along with the storage, since a key or a double-click arrives here
          // without an `onResize` before it.
          setWidth(width)
          writePanelWidth(WIDTH_KEY, width)
        }}
      />
      <header className={styles.panelHead}>
        <div className={styles.panelTitle}>
          <ThreadName key={sessionId} name={name} onRename={props.onRename} />
          {props.titleEnd}
        </div>
        <div className={styles.panelButtons}>
          <Button
            kind="quiet"
            size="small"
            title="Go to the session (this tab goes behind)"
            onClick={props.onOpenAsSession}
          >
            Go to session
          </Button>
          <IconButton title="Close (Esc)" aria-label="Close session panel" onClick={props.onClose}>
            <X size={16} />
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
  // Relies on the nesting: the handle's parent must be the panel, and the panel's parent the row
  // whose width limits it.
  const measure = (handle: Element) => {
    const panel = handle.parentElement!
    const { right, width: drawn } = panel.getBoundingClientRect()
    return { right, drawn, rowWidth: panel.parentElement!.clientWidth }
  }
  const grab = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    // With the pointer captured, moves and the release still reach the handle when the pointer
    // runs ahead of it.
    event.currentTarget.setPointerCapture(event.pointerId)
    // The edge and the row are measured once, at the press, and hold for the whole drag. `reached`
    // stays null until the first move.
    drag.current = { ...measure(event.currentTarget), reached: null }
  }
  const move = ({ clientX }: PointerEvent) => {
    if (!drag.current) return
    const { right, rowWidth } = drag.current
    // The width is the distance from the pointer to the fixed right edge: with that edge at 1200
    // and the pointer at 780 it asks for 420, which is then fitted to the row.
    drag.current.reached = fittingWidth(right - clientX, rowWidth)
    onResize(drag.current.reached)
  }
  const letGo = () => {
    // Read before the drag is cleared. A second end of the same drag finds null and stores
    // nothing.
    const reached = drag.current?.reached ?? null
    drag.current = null
    // A press alone, such as the two that drop the width, chooses none.
    if (reached !== null) onStore(reached)
  }
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    const { rowWidth, drawn } = measure(event.currentTarget)
    // Without a chosen width, the keys start from the width that is drawn. A key that doesn't
    // resize gives null and goes on to the panel, so Escape still closes it from here.
    const next = widthAfterKey(event.key, width ?? drawn, rowWidth)
    if (next === null) return
    event.preventDefault()
    event.stopPropagation()
    onStore(next)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      className={styles.handle}
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={PANEL_WIDTH_RANGE.min}
      aria-valuemax={PANEL_WIDTH_RANGE.max}
      aria-valuenow={width ?? undefined}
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
