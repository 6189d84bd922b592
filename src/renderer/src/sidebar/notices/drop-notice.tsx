import { Waypoints } from 'lucide-react'
import { useNotice } from './notice'
import styles from './notice.module.css'

const NOTICE_VISIBLE_MS = 2200

export function useDropNotice() {
  const { notice: text, show } = useNotice<string>(NOTICE_VISIBLE_MS)
  return { text, show }
}

/** What became of a session that was dropped somewhere, or ended elsewhere. */
export function DropNotice({ text }: { text: string | null }) {
  if (!text) return null
  return (
    <div className={styles.notice} role="status">
      <Waypoints size={14} className={styles.good} />
      <span className="truncate">{text}</span>
    </div>
  )
}
