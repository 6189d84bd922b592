import { classes } from '../classes'
import styles from './status-dot.module.css'

export type SessionState = 'working' | 'waiting' | 'error' | 'done' | 'idle'

interface StatusDotProps {
  /** "request": it raised one in the inbox. */
  state: SessionState | 'request'
  title: string
  /** It wants a person. */
  ring?: boolean
  /** Only what waits for a person, or works where nothing else shows it. */
  pulsing?: boolean
}

export function StatusDot({ state, title, ring, pulsing }: StatusDotProps) {
  return (
    <span
      className={classes(styles.dot, ring && styles.ring, pulsing && styles.pulsing)}
      data-state={state}
      role="img"
      title={title}
      aria-label={title}
    />
  )
}

/** The same with its word, where there is room for one. */
export function StatusWord({ state, children }: { state: SessionState; children: string }) {
  const wantsPerson = state !== 'working' && state !== 'idle'
  return (
    <span className={styles.word} data-state={state}>
      <i className={classes(styles.dot, wantsPerson && styles.ring)} />
      {children}
    </span>
  )
}
