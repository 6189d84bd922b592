import { useEffect, useEffectEvent, useRef } from 'react'
import { chatPlace, writtenMessage } from '../../../../shared/drafts'
import type { PhoneSessionRow } from '../../../../shared/phone/sessions'
import { copyText } from '../../ui/copying'
import { draftAt } from '../../ui/drafts'
import { showToast } from '../../ui/notices/toast'
import type { Mac } from './mac'

interface Wanted {
  /** The session that the address names. */
  sessionId: string | null
  /** Null when the list doesn't have it. */
  open: PhoneSessionRow | null
  hasList: boolean
  /** Whoever looks at the list sees it go, or has ended it there. */
  isListOpen: boolean
}

async function copyDraft(text: string): Promise<void> {
  const isCopied = await copyText(text, 'the draft')
  showToast(
    isCopied
      ? { tone: 'done', text: 'Draft copied' }
      : { tone: 'failed', text: 'The draft could not be copied.' },
  )
}

/**
 * A session that was closed elsewhere leaves its place to the list, and so does an old alert's: that needs a word, and what was being
 * written there a way out.
 */
export function useEndedNotice(mac: Mac, { sessionId, open, hasList, isListOpen }: Wanted): void {
  const last = useRef<PhoneSessionRow | null>(null)
  const told = useRef(new Set<string>())
  useEffect(() => {
    if (open) last.current = open
  }, [open])
  const tell = useEffectEvent((id: string) => {
    if (told.current.has(id)) return
    told.current.add(id)
    const name = last.current?.id === id ? `“${last.current.name}”` : 'This session'
    const { text } = writtenMessage(draftAt(chatPlace(id)))
    const action = text.trim() ? { label: 'Copy Draft', onPress: () => void copyDraft(text) } : undefined
    if (!isListOpen || action)
      showToast({ tone: 'info', text: `${name} has ended.`, ...(action && { action }) })
  })
  const missing = hasList && !open ? sessionId : null
  useEffect(() => {
    if (missing === null) return
    let isWanted = true
    // It may only just have been made.
    const look = () => {
      const rows = mac.state.getState().sessions!.sessions
      if (isWanted && rows.every(({ id }) => id !== missing)) tell(missing)
    }
    // Without an answer, nobody knows.
    mac.readSessions().then(look, () => {})
    return () => {
      isWanted = false
    }
  }, [mac, missing])
}
