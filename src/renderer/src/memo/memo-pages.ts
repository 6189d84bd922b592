import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { hasMemoWords, memoPagesOf } from '../../../shared/memo'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { handleUpdateSessionMemo } from '../model/edits/sessions'
import { showToast } from '../ui/notices/toast'

const SAVE_DEBOUNCE_MS = 500
/** After a failure, such as on a full disk. */
const RETRY_MS = 5000

/**
 * The pages of a session's memo, and how to change them. What the person wrote counts until it is stored, whatever
 * others write meanwhile; after that, theirs shows as soon as it is written.
 */
export function useMemoPages(session: TerminalSession, workspaceId: string) {
  const { memo, memoPages } = session
  const stored = useMemo(() => memoPagesOf(memo, memoPages), [memo, memoPages])
  const [edited, setEdited] = useState<readonly string[] | null>(null)
  const unsaved = useRef<readonly string[] | null>(null)
  /** There is one from the first failure until all is stored. */
  const retry = useRef<ReturnType<typeof setTimeout>>(undefined)

  const save = useEffectEvent(async () => {
    const pages = unsaved.current
    if (!pages) return
    unsaved.current = null
    try {
      await handleUpdateSessionMemo(workspaceId, session.id, pages)
      setEdited(current => (current === pages ? null : current))
      retry.current = undefined
    } catch (error) {
      unsaved.current ??= pages
      if (retry.current === undefined) {
        console.error('Failed to save memo:', error)
        showToast({ tone: 'failed', text: 'The memo could not be saved yet. Orvane keeps trying.' })
      }
      clearTimeout(retry.current)
      retry.current = setTimeout(save, RETRY_MS)
    }
  })
  // The first words go at once: from then on, nobody ends the session without a question.
  const delay = hasMemoWords(session) ? SAVE_DEBOUNCE_MS : 0
  useEffect(() => {
    if (!edited) return
    const timer = setTimeout(save, delay)
    return () => clearTimeout(timer)
  }, [edited, delay])
  useEffect(() => {
    // A page that closes or loads anew removes nothing first, and what it says after this event isn't heard.
    const saveNow = () => void save()
    window.addEventListener('beforeunload', saveNow)
    return () => {
      window.removeEventListener('beforeunload', saveNow)
      saveNow()
    }
  }, [])

  const change = (pages: readonly string[]) => {
    unsaved.current = pages
    setEdited(pages)
  }
  return { pages: edited ?? stored, change }
}
