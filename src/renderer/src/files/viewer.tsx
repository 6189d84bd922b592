import type { ReactNode } from 'react'
import styles from './viewer.module.css'

/** Parts of the windows in the window: the search and the previews. */

export const ViewerFoot = ({ children }: { children: ReactNode }) => (
  <footer className={styles.foot}>{children}</footer>
)

export const KeyHint = ({ keys, children }: { keys: string; children: string }) => (
  <span className={styles.hint}>
    <kbd>{keys}</kbd>
    {children}
  </span>
)
