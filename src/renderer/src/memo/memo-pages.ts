import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { hasMemoWords, isSameMemo, type MemoEdit, memoPagesOf, mergeMemos } from '../../../shared/memo'
import type { TerminalSession } from '../../../shared/records/workspaces'
import { handleUpdateSessionMemo } from '../model/edits/sessions'
import { showToast } from '../ui/notices/toast'

const SAVE_DEBOUNCE_MS = 500
/** For whoever writes without a pause. */
const LONGEST_UNSAVED_MS = 2000
/** After a failure, such as on a full disk. */
const RETRY_MS = 5000

interface WrittenMemo extends MemoEdit {
  /** What is on its way to be stored. */
  saving: readonly string[] | null
  /** An input method is in the middle of a word. */
  isComposing: boolean
}

/**
 * The pages of a session's memo, and how to change them. What others write meanwhile comes in between what the person writes,
 * but for moments in which it would disturb them, or be taken for theirs.
 */
export function useMemoPages(session: TerminalSession, workspaceId: string) {
  const { memo, memoPages } = session
  const stored = useMemo(() => memoPagesOf(memo, memoPages), [memo, memoPages])
  const [written, setWritten] = useState<WrittenMemo>(() => ({
    base: stored,
    mine: stored,
    saving: null,
    isComposing: false,
  }))
  const shown = useMemo((): WrittenMemo => {
    if (written.saving || written.isComposing) return written
    return { ...written, base: stored, mine: mergeMemos(written, stored).pages }
  }, [written, stored])
  const isUnsaved = !isSameMemo(shown.mine, shown.base)

  /** Before the next key, which counts on what is on screen. */
  const writeNow = (change: (now: WrittenMemo) => WrittenMemo) => flushSync(() => setWritten(change))
  const unsavedSince = useRef<number | null>(null)
  /** From the first failure until all is stored. */
  const hasFailed = useRef(false)
  const save = useEffectEvent(async () => {
    if (!isUnsaved || shown.saving) return
    const { base, mine } = shown
    unsavedSince.current = null
    writeNow(() => ({ ...shown, saving: mine }))
    try {
      await handleUpdateSessionMemo(workspaceId, session.id, { base, mine })
      hasFailed.current = false
      writeNow(now => ({ ...now, base: mine, saving: null }))
    } catch (error) {
      if (!hasFailed.current) {
        console.error('Failed to save memo:', error)
        showToast({ tone: 'failed', text: 'The memo could not be saved yet. Orvane keeps trying.' })
      }
      hasFailed.current = true
      writeNow(now => ({ ...now, saving: null }))
    }
  })
  // The first words go at once: from then on, nobody ends the session without a question.
  const delay = hasMemoWords(session) ? SAVE_DEBOUNCE_MS : 0
  useEffect(() => {
    if (!isUnsaved || shown.saving) return
    unsavedSince.current ??= Date.now()
    const left = unsavedSince.current - Date.now() + (hasFailed.current ? RETRY_MS : LONGEST_UNSAVED_MS)
    const timer = setTimeout(save, hasFailed.current ? left : Math.min(delay, left))
    return () => clearTimeout(timer)
  }, [shown, isUnsaved, delay])

  const saveNow = useEffectEvent(() => {
    const { base, mine, saving } = shown
    if (isSameMemo(mine, saving ?? base)) return
    handleUpdateSessionMemo(workspaceId, session.id, { base: saving ?? base, mine }).catch(error =>
      console.error('Failed to save memo:', error),
    )
  })
  useEffect(() => {
    // A page that closes or loads anew removes nothing first, and what it says after this event isn't heard.
    const leave = () => saveNow()
    window.addEventListener('beforeunload', leave)
    return () => {
      window.removeEventListener('beforeunload', leave)
      leave()
    }
  }, [])

  return {
    pages: shown.mine,
    change: (mine: readonly string[]) => setWritten({ ...shown, mine }),
    setIsComposing: (isComposing: boolean) =>
      setWritten(now => ({ ...(isComposing ? shown : now), isComposing })),
  }
}
