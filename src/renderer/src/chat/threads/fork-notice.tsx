/*
 * Tells how the opening of a thread went: a spinner while `result` is null, then a toast with the
 * words from `forkWords`. A success without a note dismisses itself after `DONE_SHOW_MS`, while a
 * refusal or a note stays until someone dismisses it. The Show button needs both a forked thread
 * and an `onShow`.
 */
import { useEffect, useEffectEvent } from 'react'
import type { ForkResult } from '../../../../shared/conversation/chat-result'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/measures'
import { DismissButton, Toast } from '../../ui/notices/toast'
import styles from './threads.module.css'

const DONE_SHOW_MS = 8000

export interface ForkProgress {
  id: number
  /** Null while it is being opened. */
  result: ForkResult | null
}

interface ForkNoticeProps {
  progress: ForkProgress
  /** Leads to the new thread, where there is a way. */
  onShow?(childId: string): void
  onDismiss(): void
}

/** What became of the wish for a thread. */
export function ForkNotice({ progress: { result }, onShow, onDismiss }: ForkNoticeProps) {
  const isPlain = result?.status === 'forked' && !result.note
  // The timer reaches the latest `onDismiss` without the effect depending on it. As a dependency,
  // a new function at each drawing would start the 8 seconds over again.
  const dismiss = useEffectEvent(onDismiss)
  useEffect(() => {
    if (!isPlain) return
    const timer = setTimeout(() => dismiss(), DONE_SHOW_MS)
    return () => clearTimeout(timer)
  }, [isPlain])
  if (!result) {
    return (
      <div className={styles.notice} role="status">
        <Spinner label="Opening" />
        Opening the thread…
      </div>
    )
  }
  const show = result.status === 'forked' && onShow
  return (
    <Toast
      tone={result.status === 'forked' ? 'done' : 'failed'}
      className={styles.place}
      end={
        <>
          {show && (
            <Button
              kind="quiet"
              size="small"
              onClick={() => {
                show(result.sessionId)
                onDismiss()
              }}
            >
              Show
            </Button>
          )}
          <DismissButton onClick={onDismiss} />
        </>
      }
    >
      {forkWords(result)}
    </Toast>
  )
}

export function forkWords(result: ForkResult): string {
  if (result.status === 'rejected') return `No thread started: ${result.message}`
  // A note takes the place of the sentence about the message. With neither, `more` is empty and
  // `trimEnd` removes the space before it, which leaves "Thread «a» started."
  const more = result.note ?? (result.messageSent ? 'The first message went in.' : '')
  return `Thread «${result.name}» started. ${more}`.trimEnd()
}
