import { useSyncExternalStore } from 'react'
import type { FeedbackFacts } from '../../../shared/feedback/relay'
import { readStorage, writeStorage } from '../ui/local-storage'

/** Whether this computer shows the feedback button. In builds for others, a password turns it on. */

const UNLOCK_STORAGE_KEY = 'orvane-app:feedback-unlocked'
/** Somebody wants to turn it on or off. */
export const FEEDBACK_TOGGLE_EVENT = 'feedback:toggle'
const FEEDBACK_CHANGED_EVENT = 'feedback:changed'

const isUnlocked = ({ passwordHash }: FeedbackFacts) => readStorage(UNLOCK_STORAGE_KEY) === passwordHash

export function setUnlocked({ passwordHash }: FeedbackFacts, isOn: boolean): void {
  writeStorage(UNLOCK_STORAGE_KEY, isOn ? passwordHash : null)
  document.dispatchEvent(new Event(FEEDBACK_CHANGED_EVENT))
}

/** Also follows what other windows do. */
export const useFeedbackMode = (facts: FeedbackFacts | null): boolean =>
  useSyncExternalStore(listen, () => facts !== null && (facts.isDevelopment || isUnlocked(facts)))

function listen(listener: () => void): () => void {
  document.addEventListener(FEEDBACK_CHANGED_EVENT, listener)
  window.addEventListener('storage', listener)
  return () => {
    document.removeEventListener(FEEDBACK_CHANGED_EVENT, listener)
    window.removeEventListener('storage', listener)
  }
}

export async function isCorrectPassword(
  { passwordSalt, passwordHash }: FeedbackFacts,
  password: string,
): Promise<boolean> {
  const salted = new TextEncoder().encode(`${passwordSalt}:${password.trim()}`)
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', salted))
  return [...digest].map(byte => byte.toString(16).padStart(2, '0')).join('') === passwordHash
}
