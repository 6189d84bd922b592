/*
 * Shows a thread as a chat of its own inside a panel, and leads the parent's chat back to the
 * answer the thread began from. Both halves find that answer with replyForThread: the component
 * quotes it above the thread, the hook reveals it. The hook works in rounds: while the answer
 * isn't among the turns that are read, it raises the limit and looks again when the next snapshot
 * comes.
 */
import { useEffect, useEffectEvent } from 'react'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { replyQuote } from '../../../../shared/conversation/thread-quote'
import { replyForThread } from '../../../../shared/conversation/thread-replies'
import type { ChatThread } from '../../../../shared/conversation/threads'
import { sessionLink } from '../../../../shared/organisation/session-links'
import { useMemoHostRef } from '../memo-hosts'
import { firstPlace } from '../reading/held-turns'
import { clearThreadReveal, onThreadRevealRequest, pendingThreadReveal } from '../threads/open-threads'
import { ThreadQuote } from '../threads/thread-beginning'
import { ThreadPanel } from '../threads/thread-panel'
import type { ChatViewProps } from './chat-props'
import { ChatView } from './chat-view'
import styles from './chat-view.module.css'
import type { Chat } from './use-chat'

interface SideThreadProps {
  thread: ChatThread
  /** The chat that it went on from. */
  chat: Chat
  view: ChatViewProps
  /** It was only just begun. */
  isNew: boolean
  onClose(): void
}

/** A thread beside its parent's chat. */
export function SideThread({ thread, chat: { snapshot, agentName }, view, isNew, onClose }: SideThreadProps) {
  const { childId, forkedAt } = thread
  // Without onOpenSessionTerminal, a terminal command from the thread opens it as a session
  // instead, and the command itself is dropped. A name can be changed only with onRenameSession
  // and outside readOnly.
  const { onSessionLink, onRenameSession, onOpenSessionTerminal, readOnly } = view
  const { transport, fontSize, preferences, keys, canOpenFiles } = view
  const openAsSession = onSessionLink && (() => onSessionLink(sessionLink(childId)))
  // Falsy until the parent's snapshot is there or when no answer is found; the quote then gets an
  // empty text.
  const reply = snapshot && replyForThread(snapshot, thread)
  const memoHost = useMemoHostRef(childId, 'thread')
  return (
    <ThreadPanel
      sessionId={childId}
      name={thread.name}
      status={thread.status}
      startsInBox={isNew}
      onClose={onClose}
      onOpenAsSession={openAsSession}
      onRename={onRenameSession && !readOnly ? name => onRenameSession(childId, name) : undefined}
    >
      <div ref={memoHost} className={styles.threadChat}>
        <ChatView
          {...{ transport, fontSize, preferences, keys, readOnly, canOpenFiles, onSessionLink, forkedAt }}
          sessionId={childId}
          embedded
          isThread
          placeholder="Reply in thread…"
          lead={<ThreadQuote text={reply ? replyQuote(reply) : ''} agentName={agentName} />}
          onOpenTerminal={command =>
            onOpenSessionTerminal ? onOpenSessionTerminal(childId, command) : openAsSession?.()
          }
        />
      </div>
    </ThreadPanel>
  )
}

interface RevealOptions {
  sessionId: string
  snapshot: ConversationSnapshot | null
  /** The one that stands beside the chat. */
  thread: ChatThread | null
  /**
   * How many more turns to ask for when the thread doesn't know its turnIndex.
   */
  turnPage: number
  reveal(place: number): void
  setLimit(limit: number): void
}

/** Leads to the answer that a thread came from, when somebody asked for it from outside. */
export function useThreadReveals(options: RevealOptions): void {
  const { sessionId, snapshot, thread, turnPage, reveal, setLimit } = options
  // As an effect event it sees the latest options, so the effects below needn't run again for a
  // new reveal or setLimit.
  const look = useEffectEvent(() => {
    // A request for another thread stays pending, as does one that comes before the snapshot or
    // the thread.
    if (!snapshot || !thread || pendingThreadReveal(sessionId) !== thread.childId) return
    const { turns, totalTurns, truncated } = snapshot
    const reply = replyForThread(snapshot, thread)
    if (reply) reveal(firstPlace(snapshot) + turns.indexOf(reply))
    // The request ends once the answer is found, or when reading more can't help: the snapshot is
    // truncated or holds all turns. Otherwise it must stay pending, or the next look would stop at
    // the check above.
    if (reply || truncated || turns.length >= totalTurns) clearThreadReveal(sessionId)
    else {
      // With 200 turns in all, 40 read and turnIndex 50, this is 151. With turnIndex 170 it is 31,
      // less than is read already, so the limit becomes 41: each round asks for at least one more,
      // but never for more than totalTurns.
      const wanted =
        thread.turnIndex === undefined ? turns.length + turnPage : totalTurns - thread.turnIndex + 1
      setLimit(Math.min(totalTurns, Math.max(wanted, turns.length + 1)))
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: there is more to look through
  useEffect(() => look(), [snapshot, thread?.childId])
  // A request may come while snapshot and thread stay the same, when the effect above wouldn't
  // run.
  useEffect(() => onThreadRevealRequest(sessionId, () => look()), [sessionId])
}
