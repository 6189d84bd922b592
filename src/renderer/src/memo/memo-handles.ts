import { MEMO_HOST_ATTRIBUTE, memoHostOf } from '../chat/memo-hosts'
import { readModel } from '../model/model'
import { viewedSessionId } from '../model/on-screen'

export type MemoAction = 'memoNewPage' | 'memoPrevPage' | 'memoNextPage' | 'memoDeletePage' | 'memoCopyPage'

/** How the window's shortcuts reach a session's memo. */
export interface MemoHandle {
  toggle(): void
  run(action: MemoAction): void
}

/** Every memo puts itself here while it exists. */
export const memoHandles = new Map<string, MemoHandle>()

/** Marks the button that opens a memo. */
export const MEMO_TOGGLE = 'data-memo-toggle'

/** The session whose memo a shortcut is for when the keyboard is in a thread's panel; null elsewhere. */
function focusedThreadMemoSessionId(): string | null {
  const card = document.activeElement?.closest(`[${MEMO_HOST_ATTRIBUTE}]`)
  if (!card) return null
  const sessionId = card.getAttribute(MEMO_HOST_ATTRIBUTE)!
  const holdsMemo = card.querySelector(`[${MEMO_TOGGLE}="${CSS.escape(sessionId)}"]`) !== null
  if (holdsMemo && memoHostOf(sessionId)?.kind === 'thread') return sessionId
  return card.closest<HTMLElement>('[data-session-id]')?.dataset['sessionId'] ?? null
}

/** The memo that the person means with a shortcut. */
export function memoInReach(): MemoHandle | undefined {
  const sessionId = focusedThreadMemoSessionId() ?? viewedSessionId(readModel())
  return sessionId === null ? undefined : memoHandles.get(sessionId)
}
