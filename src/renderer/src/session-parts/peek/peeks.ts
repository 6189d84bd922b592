import { useEffect, useState } from 'react'
import type { SessionPeek } from '../../../../shared/session-peek'

export const BOARD_PEEK_INTERVAL_MS = 3000

export type Peeks = ReadonlyMap<string, SessionPeek>

/**
 * What the sessions show, read again every few seconds while the page is in front. The answer stays the same object as
 * long as nothing in it changes.
 */
export function useBoardPeeks(sessionIds: readonly string[], active: boolean): Peeks {
  const [peeks, setPeeks] = useState<Peeks>(() => new Map())
  const key = sessionIds.join()
  useEffect(() => {
    if (!active || key === '') return
    return pollPeeks(key.split(','), answer =>
      setPeeks(held =>
        samePeeks(held, answer) ? held : new Map(answer.map(peek => [peek.sessionId, peek])),
      ),
    )
  }, [key, active])
  return peeks
}

/** Asks at once and then regularly, one question at a time. Answers the function that ends it. */
export function pollPeeks(
  sessionIds: string[],
  onAnswer: (peeks: readonly SessionPeek[]) => void,
): () => void {
  let isWaiting = false
  let hasEnded = false
  const poll = async () => {
    if (isWaiting) return
    isWaiting = true
    try {
      const answer = await window.api.peekSessions(sessionIds)
      if (!hasEnded) onAnswer(answer)
    } catch (error) {
      console.warn('[peeks] The sessions could not be looked at:', error)
    } finally {
      isWaiting = false
    }
  }
  void poll()
  const timer = setInterval(poll, BOARD_PEEK_INTERVAL_MS)
  return () => {
    hasEnded = true
    clearInterval(timer)
  }
}

export const samePeeks = (previous: Peeks, next: readonly SessionPeek[]): boolean =>
  previous.size === next.length &&
  next.every(peek => {
    const held = previous.get(peek.sessionId)
    return (
      held !== undefined &&
      held.state === peek.state &&
      held.awaitingInput === peek.awaitingInput &&
      held.lastLine === peek.lastLine &&
      held.lastLineIsRecap === peek.lastLineIsRecap &&
      held.lastOutputAt === peek.lastOutputAt
    )
  })

/** The state in one word; none for a session that nobody has looked at yet. */
export const peekState = (peek: SessionPeek | undefined): SessionPeek['state'] | 'awaiting' | null =>
  peek ? (peek.awaitingInput ? 'awaiting' : peek.state) : null
