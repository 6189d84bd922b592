import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'
import { withHeldTurns } from '../../chat/reading/held-turns'

/** Another build of the page may read conversations otherwise. */
const KEY = `last-shown ${import.meta.url}`
const MAX_LAST_SHOWN = 8

/**
 * The conversations that were on screen last, the latest one at the end: whoever comes back to one in a tunnel still finds it. A
 * page that has to load itself anew hands them on.
 */
const lastShown = new Map<string, ConversationSnapshot>(takeKept())
addEventListener('pagehide', keep)

/** Its chat goes on showing earlier turns, too, and somebody may be reading there when they leave it. */
export function keepShown(sessionId: string, newer: ConversationSnapshot): void {
  const snapshot = withHeldTurns(lastShown.get(sessionId) ?? null, newer)
  lastShown.delete(sessionId)
  lastShown.set(sessionId, snapshot)
  const [oldest] = lastShown.keys()
  if (lastShown.size > MAX_LAST_SHOWN) lastShown.delete(oldest!)
}

/** With no more than its last turns, when there is a limit. */
export function shownBefore(sessionId: string, limit = Infinity): ConversationSnapshot | undefined {
  const snapshot = lastShown.get(sessionId)
  if (!snapshot || snapshot.turns.length <= limit) return snapshot
  const shorter = { ...snapshot, turns: snapshot.turns.slice(-limit) }
  lastShown.set(sessionId, shorter)
  return shorter
}

/** It was answered, or may just have been in the terminal, where nobody knows which one it was. */
export function forgetQuestion(sessionId: string, signature?: string): void {
  const snapshot = lastShown.get(sessionId)
  const isIt = signature === undefined || snapshot?.prompt?.signature === signature
  if (snapshot && isIt) lastShown.set(sessionId, { ...snapshot, prompt: null })
}

function takeKept(): [string, ConversationSnapshot][] {
  try {
    const kept = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    return JSON.parse(kept ?? '[]')
  } catch {
    return []
  }
}

function keep(): void {
  const chats = [...lastShown]
  while (chats.length > 0) {
    try {
      sessionStorage.setItem(KEY, JSON.stringify(chats))
      return
    } catch {
      // There is no room for all of them.
      chats.shift()
    }
  }
}
