import {
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { keyboardIsLost, returnFocusToSession } from '../../window/session-view/input-focus'
import { useCloseOnOutside } from './close-on-outside'
import styles from './menu.module.css'
import type { MenuPoint } from './menu-point'

const VIEWPORT_MARGIN_PX = 8

const CloseContext = createContext(() => {})
/** For items that draw themselves. */
export const useCloseMenu = () => useContext(CloseContext)

interface MenuProps {
  /** Finds the menu in the page. */
  kind: string
  label: string
  at: MenuPoint
  width: number
  onClose(): void
  children: ReactNode
}

/** A menu over the whole window. Its host shows it and takes it away when it asks to be closed. */
export function Menu({ kind, label, at, width, onClose, children }: MenuProps) {
  const panel = useCloseOnOutside(onClose)
  const [place, setPlace] = useState({ left: at.x, top: at.y, isNearEdge: false })

  useLayoutEffect(() => {
    const height = panel.current!.offsetHeight
    const within = (start: number, size: number, room: number) =>
      Math.max(VIEWPORT_MARGIN_PX, Math.min(start, room - size - VIEWPORT_MARGIN_PX))
    const left = within(at.x, width, window.innerWidth)
    setPlace({
      left,
      // A submenu has room on the left only.
      isNearEdge: left + 2 * width > window.innerWidth && left > width,
      top: within(at.y, height, window.innerHeight),
    })
  }, [at, width, panel])

  useEffect(() => {
    if (!at.opener) return
    itemsOf(panel.current!)[0]?.focus()
    const { opener } = at
    return () => {
      if (keyboardIsLost()) opener.focus()
      returnFocusToSession()
    }
  }, [at, panel])

  return createPortal(
    <CloseContext value={onClose}>
      <div
        ref={panel}
        className={styles.menu}
        data-sidebar-menu={kind}
        data-near-edge={place.isNearEdge}
        role="menu"
        tabIndex={-1}
        aria-label={label}
        style={{ left: place.left, top: place.top, width }}
        onKeyDown={stepThroughItems}
        onClick={event => event.stopPropagation()}
        // The keyboard stays where it was while the mouse chooses.
        onMouseDown={event => event.preventDefault()}
        onContextMenu={event => event.preventDefault()}
      >
        {children}
      </div>
    </CloseContext>,
    document.body,
  )
}

const itemsOf = (menu: HTMLElement) =>
  [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]:not(:disabled)')].filter(item =>
    item.checkVisibility({ visibilityProperty: true }),
  )

/** For a menu that was opened with the keyboard. */
function stepThroughItems(event: KeyboardEvent<HTMLElement>): void {
  const items = itemsOf(event.currentTarget)
  const index = items.indexOf(event.target as HTMLElement)
  const next: Record<string, number | undefined> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    Home: 0,
    End: -1,
  }
  const place = next[event.key]
  if (place === undefined) return
  event.preventDefault()
  event.stopPropagation()
  items.at(place % items.length)?.focus()
}

interface MenuItemProps {
  icon?: ReactNode
  title?: string
  /** Small grey text at the end. */
  hint?: ReactNode
  danger?: boolean
  disabled?: boolean
  /** The menu closes afterwards; when the answer is a promise and `waits` is set, once it has settled. */
  onChoose(): unknown
  waits?: boolean
  children: ReactNode
}

export function MenuItem({ icon, title, hint, danger, disabled, onChoose, waits, children }: MenuItemProps) {
  const close = useCloseMenu()
  const choose = async () => {
    const outcome = onChoose()
    if (waits) await outcome
    close()
  }
  return (
    <button
      type="button"
      role="menuitem"
      className={`${styles.item} ${danger ? styles.danger : ''}`}
      title={title}
      disabled={disabled}
      onClick={choose}
    >
      <span className={styles.icon}>{icon}</span>
      <span className="truncate">{children}</span>
      {hint && (
        <span className={styles.hint} aria-hidden>
          {hint}
        </span>
      )}
    </button>
  )
}

export const MENU_ITEM_CLASS = styles.item!

export const MenuRule = () => <hr className={styles.rule} />

export const MenuHeading = ({ children }: { children: ReactNode }) => (
  <div className={styles.heading}>{children}</div>
)
