import { useEffect, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { openAddress, openInEditor, revealInFinder } from '../open-outside'
import { fileManagerWords } from '../ui/mac'
import styles from './selection-menu.module.css'

/** Between the menu and the window's edges. */
const MARGIN = 8

export interface TerminalSelection {
  /** Where the person asked for the menu. */
  x: number
  y: number
  text: string
  /** The paths that it may stand for, the likeliest first. */
  candidates: readonly string[]
}

interface SelectionMenuProps {
  selection: TerminalSelection
  cwd: string
  onClose: () => void
}

/** What can be done with the selected text of a terminal. */
export function SelectionMenu({ selection, cwd, onClose }: SelectionMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  const { x, y, text, candidates } = selection

  useLayoutEffect(() => {
    const { width, height } = menu.current!.getBoundingClientRect()
    const within = (position: number, room: number) =>
      `${Math.max(MARGIN, Math.min(position, room - MARGIN))}px`
    menu.current!.style.left = within(x, window.innerWidth - width)
    menu.current!.style.top = within(y, window.innerHeight - height)
  }, [x, y])

  useEffect(() => {
    const closeOutside = ({ target }: Event) => {
      if (!menu.current?.contains(target as Node)) onClose()
    }
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopImmediatePropagation()
      onClose()
    }
    const pressed = ['mousedown', 'contextmenu'] as const
    for (const event of pressed) window.addEventListener(event, closeOutside, true)
    window.addEventListener('keydown', closeOnEscape, true)
    return () => {
      for (const event of pressed) window.removeEventListener(event, closeOutside, true)
      window.removeEventListener('keydown', closeOnEscape, true)
    }
  }, [onClose])

  const item = (label: string, action: () => Promise<unknown>) => (
    <button
      type="button"
      role="menuitem"
      onClick={() => {
        onClose()
        void action()
      }}
    >
      {label}
    </button>
  )
  return createPortal(
    <div ref={menu} className={styles.menu} role="menu">
      {item('Open in Editor', () => openInEditor(candidates, cwd))}
      {item(fileManagerWords().reveal, () => revealInFinder(candidates, cwd))}
      {item('Open as Link', () => openAddress(/^https?:\/\//i.test(text) ? text : `https://${text}`))}
    </div>,
    document.body,
  )
}
