import type { ReactNode } from 'react'
import { Boundary } from '../ui/boundary'
import styles from './sidebar.module.css'

interface RowBoundaryProps {
  /** What the row shows. */
  of: unknown
  children: ReactNode
}

/** Puts a sentence in place of a row that can't be drawn. */
export const RowBoundary = (props: RowBoundaryProps) => (
  <Boundary instead={<p className={styles.failedRow}>This entry can’t be shown.</p>} {...props} />
)
