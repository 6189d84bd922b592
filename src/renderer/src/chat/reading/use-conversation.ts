/*
 * Starts from the snapshot that the transport remembers, if any, and lets a reader replace it with
 * newer ones until transport, session or limit changes. What is held carries its transport and
 * session, so that drawing can pass over one of another conversation. A remembered snapshot goes
 * through `asHeard` before it is shown; one from the reader is shown as it is held.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { asHeard, type HeardState, isBehind } from './as-heard'
import { ConversationReader } from './conversation-reader'
import { withHeldTurns } from './held-turns'

interface Held {
  transport: ChatTransport
  sessionId: string
  snapshot: ConversationSnapshot
  /** As it was when it was last shown. */
  isOld?: boolean
}

/**
 * A session's conversation as it stands; null until it was read. `refresh` reads it once more. `heard` is for one from before,
 * which is shown until then.
 */
export function useConversation(
  transport: ChatTransport,
  sessionId: string,
  limit: number,
  heard?: HeardState,
) {
  const [held, setHeld] = useState<Held | null>(() => {
    const snapshot = transport.lastConversation?.(sessionId, limit)
    return snapshot ? { transport, sessionId, snapshot, isOld: true } : null
  })
  const reader = useRef<ConversationReader | null>(null)
  useEffect(() => {
    const isOwn = (held: Held | null) => held?.transport === transport && held.sessionId === sessionId
    const take = (newer: ConversationSnapshot) =>
      setHeld(held => {
        // Turns held for another session must not mix into this one, so the merge then starts from
        // null. The result has no `isOld`, which ends the use of `heard`.
        const snapshot = withHeldTurns(isOwn(held) ? held!.snapshot : null, newer)
        return { transport, sessionId, snapshot }
      })
    const own = new ConversationReader(transport, sessionId, limit, take)
    reader.current = own
    return () => own.end()
  }, [transport, sessionId, limit])
  const refresh = useCallback(() => reader.current?.read(), [])
  // After a change of session the former snapshot stays in the state until the new reader
  // delivers; until then this makes `own` null.
  const isCurrent = held?.transport === transport && held.sessionId === sessionId
  const own = isCurrent ? held.snapshot : null
  const isOld = held?.isOld === true
  const { state, question } = heard ?? {}
  // `state` and `question` are taken out of `heard`, so a new object with the same two values
  // doesn't compute the snapshot again.
  const snapshot = useMemo(
    () => (own && isOld ? asHeard(own, { state, question }) : own),
    [own, isOld, state, question],
  )
  return { snapshot, isOld, lacksNews: isOld && own !== null && isBehind(own, { state, question }), refresh }
}
