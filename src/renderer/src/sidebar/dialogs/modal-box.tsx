import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import styles from './modal-box.module.css'

interface ModalBoxProps {
  label: string
  role?: 'dialog' | 'alertdialog'
  /** A click beside the box; without it such a click does nothing. */
  onBackdropClick?(): void
  testId?: string
  children: ReactNode
}

/** A box in the middle of the window, over everything else. Its host decides when it goes. */
export function ModalBox({ label, role = 'dialog', onBackdropClick, testId, children }: ModalBoxProps) {
  const box = useRef<HTMLDialogElement>(null)
  useTabInside(box)
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves the box through its buttons
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      className={styles.backdrop}
      data-window-overlay
      data-testid={testId}
      // Only another field takes the keyboard from the one that has it.
      onMouseDown={event => event.target instanceof HTMLInputElement || event.preventDefault()}
      onClick={event => event.target === event.currentTarget && onBackdropClick?.()}
    >
      <dialog ref={box} open className={styles.box} role={role} aria-modal="true" aria-label={label}>
        {children}
      </dialog>
    </div>,
    document.body,
  )
}

/** Tab goes round inside the box, and into it from behind. */
function useTabInside(box: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const turn = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' || !box.current) return
      const stops = [...box.current.querySelectorAll<HTMLElement>('input, button:not(:disabled)')]
      const end = event.shiftKey ? stops[0] : stops.at(-1)
      const focused = document.activeElement
      if (box.current.contains(focused) && focused !== end) return
      event.preventDefault()
      event.stopPropagation()
      const next = event.shiftKey ? stops.at(-1) : stops[0]
      next?.focus()
    }
    window.addEventListener('keydown', turn, true)
    return () => window.removeEventListener('keydown', turn, true)
  }, [box])
}
