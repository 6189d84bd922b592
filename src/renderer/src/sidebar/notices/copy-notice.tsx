/*
 * Copies text to the clipboard and tells how that went in a notice that goes away by itself. The
 * hook sets the outcome once the clipboard has answered, and the component draws it, or nothing
 * while it is null.
 */
import { Check, X } from 'lucide-react'
import { useCallback } from 'react'
import { useNotice } from './notice'
import styles from './notice.module.css'

const NOTICE_VISIBLE_MS = 1800

interface CopyOutcome {
  ok: boolean
  /** What was copied, in words. */
  label: string
  /**
   * Drawn only after a success; a failure names just the label.
   */
  value: string
}

export function useCopyWithNotice() {
  const { notice, show } = useNotice<CopyOutcome>(NOTICE_VISIBLE_MS)
  const copy = useCallback(
    async (value: string, label: string) => {
      // A refused clipboard ends in a notice, so callers need not catch it.
      try {
        await navigator.clipboard.writeText(value)
        show({ ok: true, label, value })
      } catch (error) {
        console.error(`Failed to copy ${label}:`, error)
        show({ ok: false, label, value })
      }
    },
    [show],
  )
  return { notice, copy }
}

export function CopyNotice({ notice }: { notice: CopyOutcome | null }) {
  if (!notice) return null
  const { ok, label, value } = notice
  return (
    <div className={styles.notice} role="status">
      {ok ? <Check size={14} className={styles.good} /> : <X size={14} className={styles.bad} />}
      <span className={styles.words}>{ok ? `Copied ${label}` : `Could not copy ${label}`}</span>
      {ok && <code className={`truncate ${styles.value}`}>{value}</code>}
    </div>
  )
}
