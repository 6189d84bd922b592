/*
 * Draws the status of a loop, as a dot alone or as a dot with its word. Without text beside it,
 * the lone dot carries the word as its title and label.
 */
import type { LoopStatus } from '../../../../shared/schedule/loops'
import styles from './projects.module.css'

/**
 * Keyed by LoopStatus, so a status without a word doesn't compile.
 */
const STATUS_META: Readonly<Record<LoopStatus, string>> = {
  running: 'Running',
  ready: 'Ready',
  stopped: 'Stopped',
}

/** A loop that was never opened stands still. */
export const LoopStatusDot = ({ status = 'stopped' }: { status?: LoopStatus }) => (
  <span
    className={styles.dot}
    data-status={status}
    role="img"
    title={STATUS_META[status]}
    aria-label={STATUS_META[status]}
  />
)

export const LoopStatusWord = ({ status = 'stopped' }: { status?: LoopStatus }) => (
  <span className={styles.status} data-status={status}>
    <i className={styles.dot} data-status={status} />
    {STATUS_META[status]}
  </span>
)
