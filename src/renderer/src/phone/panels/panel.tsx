import type { ReactNode } from 'react'
import { classes } from '../../ui/classes'
import styles from './panel.module.css'

interface PanelProps {
  label: string
  /** What it is at the left, what it does at the right. */
  head: ReactNode
  /** It lies over the list as well. */
  isWhole?: boolean
  children: ReactNode
}

/** Covers the session; from 768 px on, the list beside it can still be used. */
export function Panel({ label, head, isWhole = false, children }: PanelProps) {
  return (
    <section className={classes(styles.panel, isWhole && styles.isWhole)} aria-label={label}>
      <header className={styles.head}>{head}</header>
      {children}
    </section>
  )
}

/** What can't be read, or isn't there, in one sentence. */
export const PanelNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>
