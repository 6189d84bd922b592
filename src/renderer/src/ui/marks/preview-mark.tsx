import type { ReactNode } from 'react'
import styles from './preview-mark.module.css'

/** Marks what a label names as a preview: it works, and may still change. */
export function PreviewMark({ children }: { children: ReactNode }) {
  return (
    <span className={styles.mark} title="Preview">
      {children}
    </span>
  )
}
