import { Spinner } from '../measures'
import styles from './busy-overlay.module.css'

/** Covers the window while nothing in it can be used. */
export function BusyOverlay({ title, detail }: { title: string; detail?: string }) {
  return (
    <div className={styles.overlay} role="status" data-window-overlay>
      <div className={styles.message}>
        <Spinner />
        <p className={styles.title}>{title}</p>
        {detail && <p className={styles.detail}>{detail}</p>}
      </div>
    </div>
  )
}
