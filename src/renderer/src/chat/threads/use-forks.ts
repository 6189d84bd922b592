import { useRef, useState } from 'react'
import type { ForkResult } from '../../../../shared/conversation/chat-result'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ForkRequest } from '../../../../shared/conversation/threads'
import { errorWords } from '../../../../shared/text/error-words'
import { showToast } from '../../ui/notices/toast'
import { useIsShown } from '../is-shown'
import type { ForkChoice } from './fork-dialog'
import { type ForkProgress, forkWords } from './fork-notice'

/** The answer that a thread begins at. */
type ForkTarget = Required<Pick<ForkRequest, 'turnIndex' | 'turnTs'>>

let forkCount = 0

const PLAIN: ForkChoice = { scope: 'whole', message: '', quote: false }

/** Opens threads, and keeps what became of the last wish for one. */
export function useForks(transport: ChatTransport, sessionId: string, onForked: () => void) {
  /** While the person decides what the thread begins with. */
  const [target, setTarget] = useState<ForkTarget | null>(null)
  const [progress, setProgress] = useState<ForkProgress | null>(null)
  const latest = useRef(0)
  const isShown = useIsShown()

  const fork = async (target: ForkTarget, choice: ForkChoice) => {
    const id = ++forkCount
    latest.current = id
    setProgress({ id, result: null })
    const result = await transport.fork!(sessionId, { ...target, ...choice }).catch(
      (error): ForkResult => ({ status: 'rejected', reason: 'failed', message: errorWords(error) }),
    )
    // Who has gone to another session meanwhile wants to know, too.
    if (!isShown.current) {
      showToast({ tone: result.status === 'rejected' ? 'failed' : 'done', text: forkWords(result) })
      return
    }
    if (id === latest.current) setProgress({ id, result })
    onForked()
  }
  return {
    target,
    progress,
    ask: (target: ForkTarget, withOptions: boolean) => {
      if (withOptions) setTarget(target)
      else void fork(target, PLAIN)
    },
    cancel: () => setTarget(null),
    start: (choice: ForkChoice) => {
      setTarget(null)
      if (target) void fork(target, choice)
    },
    dismiss: () => setProgress(null),
  }
}
