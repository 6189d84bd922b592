import { formatAgo } from '../../../../shared/text/ago'
import { useNow } from '../../ui/use-now'
import styles from './session-peek-panel.module.css'

/** "5m ago"; empty when nothing was ever printed. */
export function lastActivityWords(lastOutputAt: number | undefined, now: number): string {
  const ago = formatAgo(lastOutputAt, now)
  if (ago === '') return ''
  return ago === 'now' ? 'just now' : `${ago} ago`
}

/** When the session last printed something, behind what it does. */
export function LastActivity({ lastOutputAt }: { lastOutputAt: number | undefined }) {
  const words = lastActivityWords(lastOutputAt, useNow())
  if (words === '') return null
  return (
    <span className={styles.activity} title={`Last output ${new Date(lastOutputAt!).toLocaleString()}`}>
      <span aria-hidden>· </span>
      {words}
    </span>
  )
}
