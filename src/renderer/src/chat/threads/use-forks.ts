import { useRef, useState } from 'react'
import type { ForkResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ForkRequest } from '../../../../shared/conversation/threads'
import { errorWords } from '../../../../shared/text/error-words'
import { draftAt, writeDraftText } from '../../ui/drafts'
import { showToast } from '../../ui/notices/toast'
import { useIsShown } from '../is-shown'
import type { ForkChoice, ForkDialogProps } from './fork-dialog'
import { type ForkProgress, forkWords } from './fork-notice'

/** The answer that a thread begins at. */
type ForkTarget = Required<Pick<ForkRequest, 'turnIndex' | 'turnTs'>>

type Asked = { target: ForkTarget } & Pick<ForkDialogProps, 'place' | 'refused'>

let forkCount = 0

const PLAIN: ForkChoice = { scope: 'whole', message: '', quote: false }

interface ForkListener {
  onForked(): void
  /** Leads to a thread that was begun with one press; false when the person has turned to something else meanwhile. */
  show(childId: string): boolean
}

/** Opens threads, and keeps what became of the last wish for one. */
export function useForks(transport: ChatTransport, sessionId: string, { onForked, show }: ForkListener) {
  /** While the person decides what the thread begins with, perhaps once more. */
  const [asked, setAsked] = useState<Asked | null>(null)
  const [progress, setProgress] = useState<ForkProgress | null>(null)
  const latest = useRef(0)
  const isShown = useIsShown()

  const placeOf = ({ turnIndex, turnTs }: ForkTarget) => `thread:${sessionId}:${turnTs ?? turnIndex}`
  const fork = async (target: ForkTarget, choice: ForkChoice) => {
    const place = placeOf(target)
    const id = ++forkCount
    latest.current = id
    setProgress({ id, result: null })
    const result = await transport.fork!(sessionId, { ...target, ...choice, draft: place }).catch(
      (error): ForkResult => ({ status: 'rejected', reason: 'failed', message: errorWords(error) }),
    )
    writeDraftText(place, result.status === 'forked' ? '' : choice.message)
    // Who has gone to another session meanwhile wants to know, too.
    if (!isShown.current) {
      showToast({ tone: result.status === 'rejected' ? 'failed' : 'done', text: forkWords(result) })
      return
    }
    const isRefused = result.status === 'rejected' && choice.message.trim() !== ''
    if (isRefused) setAsked({ target, place, refused: { choice, problem: forkWords(result) } })
    const isSeen = result.status === 'forked' && !result.note && choice === PLAIN && show(result.sessionId)
    if (id === latest.current) setProgress(isRefused || isSeen ? null : { id, result })
    onForked()
  }
  return {
    asked,
    progress,
    ask: (target: ForkTarget, withOptions: boolean) => {
      const place = placeOf(target)
      // A first message that was written and never went is not passed over.
      if (withOptions || draftAt(place) !== null) setAsked({ target, place, refused: null })
      else void fork(target, PLAIN)
    },
    close: () => setAsked(null),
    start: (choice: ForkChoice) => {
      setAsked(null)
      if (asked) void fork(asked.target, choice)
    },
    dismiss: () => setProgress(null),
  }
}
