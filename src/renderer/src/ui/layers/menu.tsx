import { Check, ChevronRight } from 'lucide-react'
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { classes } from '../classes'
import { useCloseOnPressOutside } from './close-on-outside'
import { returnKeyboard, useKeyLayer } from './keyboard'
import { lowerEdgeAt } from './lower-edge'
import styles from './menu.module.css'
import type { MenuPoint } from './menu-point'
import { swallowSecondClick } from './swallow-press'

const VIEWPORT_MARGIN_PX = 8
const MENU_ATTRIBUTE = 'data-sidebar-menu'

const CloseContext = createContext(() => {})
/** For entries that draw themselves. */
export const useCloseMenu = () => useContext(CloseContext)

interface MenuProps {
  /** Finds the menu in the page. */
  kind: string
  label: string
  at: MenuPoint
  width: number
  /** At an edge of the window it opens on the other side of the pointer, so that nothing lies under that. */
  flips?: boolean
  /** What stays free between it and the edges of the window, unless it flips. */
  margin?: number
  /** Its host's own rule for where it begins and how high it may be, by its whole height. */
  placeFor?: (height: number) => { top: number; maxHeight: number }
  onClose(): void
  children: ReactNode
}

/** Marks the entry that does the same as an action with keys. */
export const SHORTCUT_ATTRIBUTE = 'data-shortcut'

/** Menus lie beside the page, the newest last. */
const openMenu = () => [...document.body.children].findLast(layer => layer.matches(`[${MENU_ATTRIBUTE}]`))

export const isMenuOpen = () => openMenu() !== undefined

/** Chooses the entry that shows the keys of one of the actions, if the open menu has one. */
export function chooseByShortcut(actions: readonly string[]): void {
  const entries = openMenu()?.querySelectorAll<HTMLElement>(`[${SHORTCUT_ATTRIBUTE}]`) ?? []
  const isMeant = (entry: HTMLElement) => actions.includes(entry.getAttribute(SHORTCUT_ATTRIBUTE)!)
  ;[...entries].find(isMeant)?.click()
}

/**
 * A menu over the whole window. Its host shows it and takes it away when it asks to be closed.
 *
 * The mouse leaves the keyboard where it was. The first key without a modifier brings it into the menu: nothing typed
 * while one is open reaches a shell.
 */
export function Menu(props: MenuProps) {
  const { kind, label, at, width, flips = false, margin, placeFor, onClose, children } = props
  const panel = useCloseOnPressOutside(onClose)
  const place = usePlace(panel, at, width, flips ? beside : within, margin, placeFor)
  useKeyLayer(event => {
    if (event.key === 'Escape') onClose()
    else if (panel.current!.contains(document.activeElement)) return false
    else if (!isShortcut(event)) stepThrough(panel.current!, event.key)
    return true
  })
  useLayoutEffect(() => {
    const menu = panel.current!
    const holder = document.activeElement
    menu.querySelector('[aria-checked="true"]')?.scrollIntoView({ block: 'nearest' })
    if (at.byKeyboard) stepThrough(menu, 'ArrowDown')
    return () => {
      swallowSecondClick()
      if (menu.contains(document.activeElement)) returnKeyboard(holder, menu)
    }
  }, [at, panel])

  return createPortal(
    <CloseContext value={onClose}>
      <div
        ref={panel}
        className={styles.menu}
        {...{ [MENU_ATTRIBUTE]: kind }}
        role="menu"
        tabIndex={-1}
        aria-label={label}
        style={{ ...place, width }}
        onKeyDown={handleKey}
        onClick={event => event.stopPropagation()}
        // The keyboard stays where it was while the mouse chooses.
        onMouseDownCapture={event => event.preventDefault()}
        onContextMenu={event => event.preventDefault()}
      >
        {children}
      </div>
    </CloseContext>,
    document.body,
  )
}

/** Where it was asked for, as far as it fits into the window. */
function usePlace(
  panel: ReturnType<typeof useCloseOnPressOutside>,
  at: MenuPoint,
  width: number,
  keepInside: typeof within,
  margin?: number,
  placeFor?: MenuProps['placeFor'],
) {
  const [place, setPlace] = useState<{ left: number; top: number; maxHeight?: number }>({
    left: at.x,
    top: at.y,
  })
  const fitTo = useEffectEvent((menu: HTMLElement, left: number) =>
    placeFor
      ? placeFor(menu.scrollHeight)
      : { top: keepInside(at.y, menu.offsetHeight, lowerEdgeAt(left + width), margin), maxHeight: undefined },
  )
  useLayoutEffect(() => {
    const menu = panel.current!
    const adjust = () => {
      const left = keepInside(at.x, width, window.innerWidth, margin)
      const { top, maxHeight } = fitTo(menu, left)
      setPlace(place =>
        place.left === left && place.top === top && place.maxHeight === maxHeight
          ? place
          : { left, top, ...(maxHeight !== undefined && { maxHeight }) },
      )
    }
    adjust()
    // What it offers may only just have been read.
    const observer = new ResizeObserver(adjust)
    observer.observe(menu)
    return () => observer.disconnect()
  }, [at, width, panel, keepInside, margin])
  return place
}

const within = (start: number, size: number, room: number, margin = VIEWPORT_MARGIN_PX) =>
  Math.max(margin, Math.min(start, room - size - margin))

const POINTER_GAP_PX = 4

function beside(start: number, size: number, room: number): number {
  const after = start + POINTER_GAP_PX
  return after + size <= room ? after : Math.max(POINTER_GAP_PX, start - POINTER_GAP_PX - size)
}

const ITEMS = '[role^="menuitem"]:not(:disabled)'
const PANEL = '[role="menu"]'

const itemsOf = (menu: Element) =>
  [...menu.querySelectorAll<HTMLElement>(ITEMS)].filter(item => item.closest(PANEL) === menu)

const isShortcut = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) => ctrlKey || metaKey || altKey

function handleKey(event: ReactKeyboardEvent<HTMLElement>): void {
  if (isShortcut(event.nativeEvent) || !stepThrough(event.currentTarget, event.key)) return
  event.preventDefault()
  event.stopPropagation()
}

/** Arrows go from entry to entry, letters to one that begins with them. Answers whether the key is one of these. */
function stepThrough(panel: HTMLElement, key: string): boolean {
  const current = document.activeElement!.closest<HTMLElement>(ITEMS)
  const menu = (panel.contains(current) && current?.closest(PANEL)) || panel
  const items = itemsOf(menu)
  const index = current ? items.indexOf(current) : -1
  const steps: Record<string, number | undefined> = {
    ArrowDown: (index + 1) % items.length,
    ArrowUp: Math.max(index, 0) - 1,
    Home: 0,
    End: -1,
    Tab: Math.max(index, 0),
  }
  if (key in steps) {
    // The first step leads to what is chosen.
    const chosen = current ? undefined : items.find(item => item.ariaChecked === 'true')
    const next = chosen ?? items.at(steps[key]!)
    next?.focus()
    typed.menu = null
  } else if (key.length === 1) {
    const next = findTyped(items, index, type(menu, key))
    // A blank that continues no name chooses the entry.
    if (key === ' ' && !next) return false
    next?.focus()
  } else return false
  return true
}

const TYPING_PAUSE_MS = 700
const typed = { menu: null as Element | null, text: '', at: 0 }

/** Answers all that was typed without a pause. */
function type(menu: Element, letter: string): string {
  const goesOn = typed.menu === menu && performance.now() - typed.at < TYPING_PAUSE_MS
  const text = (goesOn ? typed.text : '') + letter.toLowerCase()
  Object.assign(typed, { menu, text, at: performance.now() })
  return text
}

/** One letter, again and again, leads from each entry to the next that begins with it. */
function findTyped(items: HTMLElement[], index: number, text: string): HTMLElement | undefined {
  const isOneLetter = text === text[0]!.repeat(text.length)
  const sought = isOneLetter ? text[0]! : text
  const from = isOneLetter ? index + 1 : Math.max(index, 0)
  return [...items.slice(from), ...items.slice(0, from)].find(item =>
    item.textContent.trim().toLowerCase().startsWith(sought),
  )
}

interface MenuItemProps {
  icon?: ReactNode
  title?: string
  /** Keys, or few words, at the end. */
  hint?: ReactNode
  /** What is chosen, of several or by itself, has a check mark. */
  checked?: boolean
  danger?: boolean
  disabled?: boolean
  /** The menu closes afterwards; when the answer is a promise and `waits` is set, once it has settled. */
  onChoose(): unknown
  waits?: boolean
  /** The menu stays open: more may be chosen in it. */
  stays?: boolean
  children: ReactNode
}

export function MenuItem({
  icon,
  hint,
  checked,
  danger,
  onChoose,
  waits,
  stays,
  children,
  ...button
}: MenuItemProps) {
  const close = useCloseMenu()
  const choose = async () => {
    const outcome = onChoose()
    if (waits) await outcome
    if (!stays) close()
  }
  return (
    <MenuRow
      {...button}
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      icon={icon}
      danger={danger}
      onClick={choose}
      end={
        <>
          {hint && (
            <span className={`truncate ${styles.hint}`} aria-hidden>
              {hint}
            </span>
          )}
          {checked && <Check size={14} className={styles.mark} />}
        </>
      }
    >
      {children}
    </MenuRow>
  )
}

interface MenuRowProps extends ComponentProps<'button'> {
  icon?: ReactNode
  danger?: boolean
  end?: ReactNode
}

/** An entry without a behaviour of its own. */
export function MenuRow({ icon, danger, end, className, children, ...props }: MenuRowProps) {
  return (
    <button
      type="button"
      role="menuitem"
      className={classes(styles.item, danger && styles.danger, className)}
      // With the keyboard in the menu, only one entry is lit: the one under the pointer.
      onPointerMove={({ currentTarget }) => {
        if (currentTarget.closest(PANEL)?.contains(document.activeElement)) currentTarget.focus()
      }}
      {...props}
    >
      {icon !== undefined && <span className={styles.icon}>{icon}</span>}
      <span className={`truncate ${styles.name}`}>{children}</span>
      {end}
    </button>
  )
}

export const MenuRule = () => <hr className={styles.rule} />

export const MenuHeading = ({ icon, children }: { icon?: ReactNode; children: ReactNode }) => (
  <div className={styles.heading}>
    {icon}
    {children}
  </div>
)

/** Says something where there is nothing to choose. */
export const MenuNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>

/** It stays for a moment, so that the pointer can cross to it on any way. */
const SUBMENU_LINGER_MS = 300

interface SubmenuProps {
  icon?: ReactNode
  /** What is chosen in it. */
  hint?: ReactNode
  label: string
  title?: string
  width?: number
  children: ReactNode
}

/** An entry that opens further ones beside it. */
export function Submenu({ icon, hint, label, title, width = 160, children }: SubmenuProps) {
  const [isOpen, setIsOpen] = useState(false)
  const row = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  useLayoutEffect(() => {
    if (isOpen) placeBeside(panel.current!, row.current!)
  }, [isOpen])

  const show = (isShown: boolean, delayMs = 0) => {
    clearTimeout(timer.current)
    if (delayMs > 0) timer.current = setTimeout(setIsOpen, delayMs, isShown)
    else setIsOpen(isShown)
  }
  const enter = () => {
    flushSync(() => show(true))
    itemsOf(panel.current!)[0]?.focus()
  }
  const handleKey = (event: ReactKeyboardEvent) => {
    const isInside = panel.current?.contains(event.target as Node) ?? false
    const isTaken = event.key === (isInside ? 'ArrowLeft' : 'ArrowRight')
    if (!isTaken) return
    event.preventDefault()
    event.stopPropagation()
    if (!isInside) return enter()
    row.current!.querySelector('button')!.focus()
    show(false)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys come from the entries inside
    <div
      ref={row}
      onPointerEnter={() => show(true)}
      onPointerLeave={() => show(false, SUBMENU_LINGER_MS)}
      onKeyDown={handleKey}
    >
      <MenuRow
        icon={icon}
        title={title}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // Enter clicks without a pointer.
        onClick={({ detail }) => (detail === 0 ? enter() : show(true))}
        end={
          <>
            {hint && <span className={`truncate ${styles.hint}`}>{hint}</span>}
            <ChevronRight size={14} className={styles.mark} />
          </>
        }
      >
        {label}
      </MenuRow>
      {isOpen && (
        <div
          ref={panel}
          className={`${styles.menu} ${styles.submenu}`}
          role="menu"
          aria-label={label}
          style={{ width }}
        >
          {children}
        </div>
      )}
    </div>
  )
}

/** At the right of its entry, where there is room; its first entry at the same height. */
function placeBeside(panel: HTMLElement, row: HTMLElement): void {
  const menu = row.closest(PANEL)!.getBoundingClientRect()
  const hasRoom = menu.right + panel.offsetWidth + VIEWPORT_MARGIN_PX <= window.innerWidth
  const left = hasRoom ? menu.right + 4 : menu.left - panel.offsetWidth - 4
  const lowest = lowerEdgeAt(left + panel.offsetWidth)
  const top = within(row.getBoundingClientRect().top - 4, panel.offsetHeight, lowest)
  panel.style.left = `${left}px`
  panel.style.top = `${top}px`
}
