import { useEffect } from 'react'
import { create } from 'zustand'
import { DismissButton, Toast } from './toast'

/** A word about text or a command that stayed where it was, or waits in a session's terminal. */
interface HandoffNotice {
  id: number
  sessionId: string
  text: string
}

const SHOW_MS = 6000

const useNotices = create<{ shown: HandoffNotice | null }>(() => ({ shown: null }))
let lastId = 0

/** Answers what takes it away before its time. */
export function showHandoffNotice(sessionId: string, text: string): () => void {
  const id = ++lastId
  useNotices.setState({ shown: { id, sessionId, text } })
  return () => dismissHandoffNotice(id)
}

const useHandoffNotice = () => useNotices(({ shown }) => shown)

/** Only the notice with that id: a newer one stays. */
function dismissHandoffNotice(id: number): void {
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
  const dismiss = () => dismissHandoffNotice(notice.id)
  return (
    <Toast key={notice.id} tone="info" end={<DismissButton onClick={dismiss} />}>
      {notice.text}
    </Toast>
  )
}
