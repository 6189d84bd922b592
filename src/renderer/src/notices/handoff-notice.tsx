import { Info, X } from 'lucide-react'
import { useEffect } from 'react'
import { create } from 'zustand'
import styles from './handoff-notice.module.css'

/** A word about text or a command that stayed where it was, or waits in a session's terminal. */
interface HandoffNotice {
  id: number
  sessionId: string
  text: string
}

const SHOW_MS = 6000

const useNotices = create<{ shown: HandoffNotice | null }>(() => ({ shown: null }))
let lastId = 0

export function showHandoffNotice(sessionId: string, text: string): void {
  useNotices.setState({ shown: { id: ++lastId, sessionId, text } })
}

export const useHandoffNotice = () => useNotices(({ shown }) => shown)

/** Only the notice with that id: a newer one stays. */
export function dismissHandoffNotice(id: number): void {
  if (useNotices.getState().shown?.id === id) useNotices.setState({ shown: null })
}

export function HandoffNoticeToast() {
  const notice = useHandoffNotice()
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => dismissHandoffNotice(notice.id), SHOW_MS)
    return () => clearTimeout(timer)
  }, [notice])

  if (!notice) return null
  return (
    <div key={notice.id} className={styles.toast} role="status">
      <Info size={16} className={styles.icon} />
      <span className={styles.text}>{notice.text}</span>
      <button
        type="button"
        className="icon-button small"
        aria-label="Dismiss"
        onClick={() => dismissHandoffNotice(notice.id)}
      >
        <X size={14} />
      </button>
    </div>
  )
}
