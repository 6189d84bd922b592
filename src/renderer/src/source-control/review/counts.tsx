/*
 * Shows added and deleted line counts with their signs, zeros included.
 */
import styles from './review-dialog.module.css'

export const Counts = ({ additions, deletions }: { additions: number; deletions: number }) => (
  <span className={styles.counts}>
    <span>+{additions}</span>
    <span>−{deletions}</span>
  </span>
)
