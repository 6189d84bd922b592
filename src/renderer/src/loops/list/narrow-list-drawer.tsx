import { type ReactNode, useEffect, useRef } from 'react'
import { turnAround } from '../../ui/layers/dialog'
import { useKeyLayer } from '../../ui/layers/keyboard'
import styles from './list.module.css'

interface NarrowListDrawerProps {
  label: string
  onClose(): void
  children: ReactNode
}

/** A list that lies over what it opens, for as long as the person chooses from it. */
export function NarrowListDrawer({ label, onClose, children }: NarrowListDrawerProps) {
  const panel = useRef<HTMLDivElement>(null)
  useKeyLayer(event => {
    if (event.isComposing) return false
    if (event.key === 'Tab') return turnAround(event, panel.current!)
    if (event.key === 'Escape') onClose()
    return event.key === 'Escape'
  })
  useEffect(() => {
    const first = ['[data-row-button]', 'button'].map(kind => panel.current!.querySelector<HTMLElement>(kind))
    const start = first.find(Boolean) ?? panel.current!
    start.focus()
  }, [])
  return (
    <div className={styles.drawer} role="dialog" aria-modal aria-label={label}>
      <div ref={panel} className={styles.drawerPanel} tabIndex={-1}>
        {children}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves with Escape */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <div className={styles.backdrop} onClick={onClose} />
    </div>
  )
}
