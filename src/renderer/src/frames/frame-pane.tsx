/*
 * Frames a page in the split with a header and a close button, and makes its pane the active one
 * when a press or the keyboard arrives in it.
 */
import { X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { activatePane } from '../model/split/split'
import { IconButton } from '../ui/button'
import { classes } from '../ui/classes'
import pane from '../ui/pane-head.module.css'
import styles from './frame-pane.module.css'

interface FramePaneProps extends ComponentProps<'section'> {
  paneId: string
  label: string
  isActive: boolean
  /** What is shown, and what can be done with it. */
  head: ReactNode
  onClose(): void
}

/** The place of a page from others beside the sessions. */
export function FramePane({ paneId, label, isActive, head, onClose, children, ...section }: FramePaneProps) {
  // Presses are caught in the capture phase, so a child that stops them can't prevent this. Focus
  // bubbles in React, so a focused child counts too. Handlers of the same name in the caller's
  // section props replace these, as they are spread last.
  const activate = () => activatePane(paneId)
  return (
    <section
      className={styles.pane}
      aria-label={label}
      tabIndex={-1}
      data-doc-pane={paneId}
      onMouseDownCapture={activate}
      onFocus={activate}
      {...section}
    >
      <header className={classes(pane.head, styles.header)} data-active={isActive}>
        {head}
        <IconButton size="small" title="Remove from split" onClick={onClose}>
          <X size={14} />
        </IconButton>
      </header>
      {children}
    </section>
  )
}
