import { readStorage, writeStorage } from '../../ui/local-storage'

/**
 * What was written to each session and not sent. It outlives the message box, the page and the application. All boxes
 * of one session show the same draft.
 */

type Listener = (text: string) => void

const drafts = new Map<string, string>()
const listeners = new Map<string, Set<Listener>>()

const KEY_START = 'chat-draft:'

export function readDraft(sessionId: string): string {
  return drafts.get(sessionId) ?? readStorage(KEY_START + sessionId) ?? ''
}

/** For the box in which it is being written, whose own listener is the origin. */
export function saveDraft(sessionId: string, text: string, origin?: Listener): void {
  // The page's storage may be full or turned off.
  drafts.set(sessionId, text)
  writeStorage(KEY_START + sessionId, text || null)
  tell(sessionId, text, origin)
}

export function replaceDraft(sessionId: string, text: string): void {
  saveDraft(sessionId, text)
}

/** Adds lines to whatever is there. */
export function appendDraft(sessionId: string, text: string): void {
  replaceDraft(sessionId, joinLines(readDraft(sessionId), text))
}

export const joinLines = (before: string, text: string) => (before.trim() ? `${before}\n${text}` : text)

/** Answers the function that stops it. */
export function onDraftReplaced(sessionId: string, listener: Listener): () => void {
  const own = listeners.get(sessionId) ?? new Set()
  listeners.set(sessionId, own.add(listener))
  return () => {
    own.delete(listener)
    if (own.size === 0 && listeners.get(sessionId) === own) listeners.delete(sessionId)
  }
}

function tell(sessionId: string, text: string, origin?: Listener): void {
  for (const listener of listeners.get(sessionId) ?? []) if (listener !== origin) listener(text)
}

/** Another window of the application wrote. */
export function hearOtherWindows({ key, newValue }: Pick<StorageEvent, 'key' | 'newValue'>): void {
  if (!key?.startsWith(KEY_START)) return
  const sessionId = key.slice(KEY_START.length)
  const text = newValue ?? ''
  drafts.set(sessionId, text)
  tell(sessionId, text)
}

if (typeof window !== 'undefined') window.addEventListener('storage', hearOtherWindows)
