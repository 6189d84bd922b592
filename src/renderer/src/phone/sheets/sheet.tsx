import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { classes } from '../../ui/classes'
import { putRestBehind, turnAround } from '../../ui/layers/dialog'
import { returnKeyboardFrom, useKeyLayer } from '../../ui/layers/keyboard'
import { isHeldPress, useOnePress, useSecondHalf } from '../../ui/one-press'
import { useWide } from '../app/use-wide'
import styles from './sheet.module.css'
import { useSheetDrag } from './use-sheet-drag'

interface SheetProps {
  /** Its accessible name. */
  label: string
  role?: 'dialog' | 'alertdialog'
  /** The part to pull it down by. */
  head: ReactNode
  /** From 768 px on, the list beside it can still be used. */
  leavesList?: boolean
  /** Something is under way that must not be left. */
  isBusy?: boolean
  onClose(): void
  children: ReactNode
}

/**
 * Rises from the lower edge. A tap beside it, Escape and a pull down close it. The keyboard starts on the element with
 * `data-autofocus`.
 */
export function Sheet({
  label,
  role = 'dialog',
  head,
  leavesList = false,
  isBusy = false,
  onClose,
  children,
}: SheetProps) {
  const scrim = useRef<HTMLDivElement>(null)
  const sheet = useRef<HTMLDialogElement>(null)
  const close = () => {
    if (!isBusy) onClose()
  }
  const isSecondHalf = useSecondHalf()
  const drag = useSheetDrag({ sheet, scrim, onClose: close, isEnabled: !isBusy })
  useKeyLayer(event => {
    const { activeElement } = document
    const isElsewhere = activeElement !== document.body && !sheet.current!.contains(activeElement)
    if (leavesList && isElsewhere) return false
    if (isHeldPress(event)) return true
    if (event.key === 'Tab') return turnAround(event, sheet.current!)
    if (event.key === 'Escape') close()
    return event.key === 'Escape'
  })
  const isListBeside = useWide() && leavesList
  useLayoutEffect(() => {
    const holder = document.activeElement
    const layer = sheet.current!
    const bringBack = isListBeside ? null : putRestBehind(layer.parentElement!)
    layer.querySelector<HTMLElement>('[data-autofocus]')?.focus()
    return () => {
      bringBack?.()
      returnKeyboardFrom(layer, holder)
    }
  }, [isListBeside])
  return createPortal(
    <div className={classes(styles.layer, leavesList && styles.leavesList)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves with Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div ref={scrim} className={styles.scrim} onClick={event => isSecondHalf(event) || close()} />
      <dialog ref={sheet} open className={styles.sheet} role={role} aria-modal aria-label={label}>
        <div className={styles.head} {...drag}>
          {head}
        </div>
        {children}
      </dialog>
    </div>,
    document.body,
  )
}

export const SheetTitle = ({ children }: { children: ReactNode }) => (
  <h2 className={styles.title}>{children}</h2>
)

/** The buttons share its width, the main one at the right. */
export const SheetButtons = ({ children }: { children: ReactNode }) => (
  <div className={styles.buttons} {...useOnePress<HTMLDivElement>()}>
    {children}
  </div>
)
