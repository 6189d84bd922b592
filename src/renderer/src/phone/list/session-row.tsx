/*
 * Draws one session of the phone's list as a row to tap, and the lines of text that can also be
 * used on the board. Pointer events go from the button to one long-press tracker, kept for the
 * life of the row: a click that it lets through opens the session, a long press renames it. The
 * context menu event is a second way to the same rename, so it cancels the tracker first.
 */
import { Pin } from 'lucide-react'
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PhoneSessionRow, PhoneSessionState } from '../../../../shared/phone/sessions'
import { classes } from '../../ui/classes'
import { swallowPressEnd } from '../../ui/layers/swallow-press'
import { createLongPress } from './long-press'
import { PhoneHostTag, RowIcon, SessionDot } from './session-marks'
import styles from './session-row.module.css'

/**
 * Waiting and idle have no words here: RowText gives waiting a line of its own, and idle adds
 * nothing after the workspace name.
 */
const STATE_TEXT: Partial<Record<PhoneSessionState, string>> = {
  working: 'Working…',
  error: 'Turn failed',
  done: 'Finished — not viewed yet',
  stopped: 'Not running',
  exited: 'Exited',
}

/** On the board, the group says the rest. */
const BOARD_STATE_TEXT: typeof STATE_TEXT = {
  error: 'Turn failed',
  stopped: 'Not running',
  exited: 'Exited',
}

interface RowTextProps {
  session: PhoneSessionRow
  /**
   * Takes the shorter table, so working and done add no words to the second line.
   */
  isOnBoard?: boolean
  name?: ReactNode
}

/** What a row says, in the list and on the board. */
export function RowText({ session, isOnBoard = false, name = session.name }: RowTextProps) {
  const { host, hostState, workspaceName, state, question, error } = session
  const stateText = (isOnBoard ? BOARD_STATE_TEXT : STATE_TEXT)[state]
  return (
    <span className={styles.text}>
      <span className={styles.name}>{name}</span>
      <span className={styles.second}>
        {host && <PhoneHostTag host={host} state={hostState} />}
        <span className="truncate">
          {workspaceName}
          {stateText && ` · ${stateText}`}
        </span>
      </span>
      {state === 'waiting' && <span className={styles.asks}>{question ?? 'Waiting for you'}</span>}
      {state === 'error' && error && (
        <span className={classes(styles.asks, styles.failed)}>{error.replace(/^API Error:\s*/, '')}</span>
      )}
    </span>
  )
}

interface SessionRowProps {
  session: PhoneSessionRow
  logo: string | undefined
  isActive: boolean
  /**
   * How deep the row is nested: 0 keeps the padding of the stylesheet, 1 gives 18 + 14 = 32
   * pixels, 2 gives 46.
   */
  depth: number
  onOpen(session: PhoneSessionRow): void
  /** Missing on a device that only watches. */
  onRename: ((session: PhoneSessionRow) => void) | undefined
  /** Its menu. */
  children?: ReactNode
}

const LIFT_BUZZ_MS = 10

/** Phones show their keyboard only for what a finger does, and a long press has acted before it lifts. */
function showKeyboard(): void {
  const field = document.activeElement
  if (!(field instanceof HTMLInputElement)) return
  // Focusing a field that already has the focus does nothing, so it has to lose it first.
  field.blur()
  field.focus()
  field.select()
}

/** A tap opens the session, a long press renames it. */
export function SessionRow({ session, logo, isActive, depth, onOpen, onRename, children }: SessionRowProps) {
  const button = useRef<HTMLButtonElement>(null)
  // A touch keeps the element it began on as its target until it ends, so the listener has to sit
  // on this button and be there before onRename changes the page.
  const renameByTouch = () => {
    swallowPressEnd()
    // The row has left the page by then, so nobody else hears of it.
    button.current!.addEventListener('touchend', showKeyboard, { once: true })
    onRename?.(session)
  }
  // An effect event, so that the tracker, made only once, still reaches the onRename of the latest
  // render.
  const rename = useEffectEvent(() => {
    if (!onRename) return
    navigator.vibrate?.(LIFT_BUZZ_MS)
    renameByTouch()
  })
  const [press] = useState(() => createLongPress(() => rename()))
  // A press still under way must not rename anything after the row is gone.
  useEffect(() => () => press.cancel(), [press])
  const openMenu = (event: MouseEvent) => {
    // Prevented even where renaming is missing, so the browser's own menu stays away there too.
    event.preventDefault()
    if (!onRename) return
    // A long touch can arrive here as well as in the tracker; cancelling keeps one press from
    // renaming twice.
    press.cancel()
    const { pointerType } = event.nativeEvent as PointerEvent
    // A mouse has no touchend to wait for, so it renames directly.
    if (pointerType === 'mouse') onRename(session)
    else renameByTouch()
  }
  return (
    <div
      className={classes(styles.row, isActive && styles.isActive)}
      style={depth > 0 ? { paddingLeft: 18 + depth * 14 } : undefined}
      data-session-item={session.id}
    >
      <button
        ref={button}
        type="button"
        className={styles.open}
        aria-current={isActive || undefined}
        onPointerDown={({ button, clientX, clientY }) => button === 0 && press.down(clientX, clientY)}
        onPointerMove={({ clientX, clientY }) => press.move(clientX, clientY)}
        onPointerUp={() => press.up()}
        onPointerLeave={() => press.up()}
        onPointerCancel={() => press.cancel()}
        onContextMenu={openMenu}
        onClick={() => {
          // A click can also follow a long press, so the tracker has the last word on whether this
          // one opens the session.
          if (press.takeClick()) onOpen(session)
        }}
      >
        <span className={styles.dot}>
          <SessionDot state={session.state} />
        </span>
        <span className={styles.icon}>
          <RowIcon session={session} logo={logo} />
        </span>
        <RowText
          session={session}
          name={
            <>
              {session.pinned && <Pin size={14} aria-label="Pinned" />}
              <span className="truncate">{session.name}</span>
            </>
          }
        />
      </button>
      {children}
    </div>
  )
}
