/*
 * Draws the top of a thread: the quoted answer, and the words that stand there before any reply.
 * `NoReplies` and `ThreadStarting` both fill `Beginning`, which adds the button for earlier
 * replies when there are some. `ThreadStarting` turns into `NoReplies` after a fixed time, without
 * asking whether the agent is up.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { Spinner } from '../../ui/measures'
import { TextButton } from '../text-button'
import styles from './threads.module.css'

const THREAD_STARTING_MS = 20_000

/** What a thread answers, above its own turns. */
export const ThreadQuote = ({ text, agentName }: { text: string; agentName: string }) => (
  <blockquote className={styles.quote}>
    {text && <span>{text}</span>}
    <small>Replying to {agentName}</small>
  </blockquote>
)

interface NoRepliesProps {
  hasEarlier: boolean
  onShowEarlier(): void
}

/** A thread in which nothing was said yet. */
export const NoReplies = (props: NoRepliesProps) => (
  <Beginning {...props}>No replies yet — write below.</Beginning>
)

/** A thread whose agent may still be starting. */
export function ThreadStarting(props: NoRepliesProps) {
  const [isStarting, setIsStarting] = useState(true)
  useEffect(() => {
    // `setTimeout` passes its third argument on, so after 20 seconds this calls
    // `setIsStarting(false)`. The cleanup stops the timer when the thread goes away sooner.
    const timer = setTimeout(setIsStarting, THREAD_STARTING_MS, false)
    return () => clearTimeout(timer)
  }, [])
  if (!isStarting) return <NoReplies {...props} />
  return (
    <Beginning {...props}>
      <span className={styles.starting}>
        <Spinner label="Starting" />
        Starting the session…
      </span>
      <br />
      The thread opens when its agent is up; you can write below meanwhile.
    </Beginning>
  )
}

const Beginning = ({ hasEarlier, onShowEarlier, children }: NoRepliesProps & { children: ReactNode }) => (
  <div className={styles.beginning} role="status">
    <p>{children}</p>
    {hasEarlier && <TextButton onClick={onShowEarlier}>Show earlier replies</TextButton>}
  </div>
)
