/**
 * Which thread stands open beside each chat, and to whose answer a chat should lead. One for the whole page: it outlives
 * the chats, and the list of all threads opens them from outside.
 */

type Listener = (childId: string | null) => void

const open = new Map<string, string>()
const reveals = new Map<string, string>()
const openListeners = new Map<string, Set<Listener>>()
const revealListeners = new Map<string, Set<() => void>>()

export const openThreadOf = (parentId: string) => open.get(parentId) ?? null

export function setOpenThread(parentId: string, childId: string | null): void {
  if (childId === null) open.delete(parentId)
  else open.set(parentId, childId)
  for (const listener of openListeners.get(parentId) ?? []) listener(childId)
}

/** Answers the function that stops it. */
export const onOpenThreadChange = (parentId: string, listener: Listener) =>
  listen(openListeners, parentId, listener)

/** The parent's chat scrolls to the answer that the thread came from. */
export function requestThreadReveal(parentId: string, childId: string): void {
  reveals.set(parentId, childId)
  for (const listener of revealListeners.get(parentId) ?? []) listener()
}

export const pendingThreadReveal = (parentId: string) => reveals.get(parentId) ?? null
export const clearThreadReveal = (parentId: string) => void reveals.delete(parentId)

/** Answers the function that stops it. */
export const onThreadRevealRequest = (parentId: string, listener: () => void) =>
  listen(revealListeners, parentId, listener)

function listen<Heard>(listeners: Map<string, Set<Heard>>, parentId: string, listener: Heard): () => void {
  const own = listeners.get(parentId) ?? new Set()
  listeners.set(parentId, own.add(listener))
  return () => {
    own.delete(listener)
    if (own.size === 0 && listeners.get(parentId) === own) listeners.delete(parentId)
  }
}
