/*
 * Turns a status badge into one small span: ring and pulse become optional classes, and the title
 * doubles as spoken name.
 */
import styles from './status.module.css'
import type { StatusBadge } from './status-badge'

export function StatusDot({ badge }: { badge: StatusBadge }) {
  const classes = [styles.dot, badge.ring && styles.ring, badge.pulsing && styles.pulsing]
  return (
    <span
      className={classes.filter(Boolean).join(' ')}
      data-state={badge.state}
      role="img"
      title={badge.title}
      aria-label={badge.title}
    />
  )
}
