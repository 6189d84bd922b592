import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'

/** The panes side by side. While there is a split, it alone decides what is on screen. */
export interface SplitLayout {
  /** One to four panes in order: sessions, and documents or plugins, whose ids begin with "doc:". */
  sessionIds: readonly string[]
  /** The session that a document was put beside. It comes back when the last pane goes. */
  returnTo?: string | null
}

export const DOC_PANE_PREFIX = 'doc:'
export const isDocPaneId = (id: string) => id.startsWith(DOC_PANE_PREFIX)
export const sessionPaneIds = (ids: readonly string[]) => ids.filter(id => !isDocPaneId(id))

const isFull = (ids: readonly string[]) => ids.length >= MAX_LINKED_SESSIONS

export type DropChange =
  { kind: 'focus'; index: number } | { kind: 'ignore' } | { kind: 'layout'; sessionIds: readonly string[] }

/** What a session makes of the panes when it is put beside what is on screen. */
export function splitAfterDrop(
  currentIds: readonly string[],
  activeSessionId: string | null,
  droppedId: string,
): DropChange {
  if (currentIds.length === 0) {
    if (droppedId === activeSessionId) return { kind: 'ignore' }
    return { kind: 'layout', sessionIds: activeSessionId ? [activeSessionId, droppedId] : [droppedId] }
  }
  const index = currentIds.indexOf(droppedId)
  if (index >= 0) return { kind: 'focus', index }
  return isFull(currentIds) ? { kind: 'ignore' } : { kind: 'layout', sessionIds: [...currentIds, droppedId] }
}

type RemoveChange =
  /** One session is left, which needs no split. */
  | { kind: 'single'; sessionId: string }
  | { kind: 'none' }
  | { kind: 'layout'; sessionIds: readonly string[]; activeIndex: number }

export function splitAfterRemove(
  currentIds: readonly string[],
  activeIndex: number,
  removedId: string,
  fallbackSessionId: string | null,
): RemoveChange {
  const removed = currentIds.indexOf(removedId)
  const sessionIds = currentIds.filter(id => id !== removedId)
  const [first] = sessionIds
  if (first === undefined) {
    return fallbackSessionId ? { kind: 'single', sessionId: fallbackSessionId } : { kind: 'none' }
  }
  if (sessionIds.length === 1 && !isDocPaneId(first)) return { kind: 'single', sessionId: first }
  const moved = removed <= activeIndex && activeIndex > 0 ? activeIndex - 1 : activeIndex
  return {
    kind: 'layout',
    sessionIds,
    activeIndex: activeIndex >= sessionIds.length ? sessionIds.length - 1 : moved,
  }
}

export function splitAfterRemoveAll(
  currentIds: readonly string[],
  activeIndex: number,
  removedIds: readonly string[],
  fallbackSessionId: string | null,
): RemoveChange {
  let change: RemoveChange = { kind: 'layout', sessionIds: currentIds, activeIndex }
  for (const id of removedIds) {
    if (change.kind !== 'layout') break
    if (!change.sessionIds.includes(id)) continue
    change = splitAfterRemove(change.sessionIds, change.activeIndex, id, fallbackSessionId)
  }
  return change
}

/** Puts a document last. The pane that was active stays so. */
export function splitWithDoc(
  currentIds: readonly string[],
  activeIndex: number,
  activeSessionId: string | null,
  docId: string,
): { kind: 'full' } | { kind: 'layout'; sessionIds: readonly string[]; activeIndex: number } {
  if (isFull(currentIds)) return { kind: 'full' }
  if (currentIds.length > 0) {
    const last = currentIds.length - 1
    return {
      kind: 'layout',
      sessionIds: [...currentIds, docId],
      activeIndex: Math.min(activeIndex, last),
    }
  }
  return { kind: 'layout', sessionIds: activeSessionId ? [activeSessionId, docId] : [docId], activeIndex: 0 }
}

/** Why no document can be put beside the panes now; null when one can. */
export const docSideBlockedReason = (currentIds: readonly string[]) =>
  isFull(currentIds) ? `Split view holds ${MAX_LINKED_SESSIONS} panes — close one to put this beside` : null

/** The panes whose sessions ended between two moments. */
export const splitPanesGone = (
  paneIds: readonly string[],
  liveBefore: ReadonlySet<string>,
  liveNow: ReadonlySet<string>,
) => sessionPaneIds(paneIds).filter(id => liveBefore.has(id) && !liveNow.has(id))
