import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'
import { findSession } from '../../../../shared/records/lists'
import { showToast } from '../../ui/notices/toast'
import { changeModel, follow, readModel, type WindowModel } from '../model'
import { keepPageDuring } from '../tabs/page-tabs'
import { type DropChange, splitAfterDrop, splitAfterRemoveAll, splitPanesGone } from './split-rules'

/** Takes the panes of ended sessions away, for as long as the page lives. A page in front of them stays. */
export function followEndedPanes(): void {
  let before: ReadonlySet<string> = new Set()
  follow(
    ({ workspaces }) => workspaces,
    workspaces => {
      const now = new Set(workspaces.flatMap(({ sessions }) => sessions.map(({ id }) => id)))
      const gone = splitPanesGone(readModel().splitLayout?.sessionIds ?? [], before, now)
      before = now
      if (gone.length > 0) keepPageDuring(() => removeFromSplit(gone))
    },
  )
}

const afterDrop = ({ splitLayout, activeSessionId }: WindowModel, sessionId: string): DropChange =>
  splitAfterDrop(splitLayout?.sessionIds ?? [], activeSessionId, sessionId)

/** An agent may have closed a session while it was dragged. */
export const CLOSED_MEANWHILE = 'That session was closed meanwhile.'

/** Puts a session beside what is on screen, or turns to it when it is there already. */
export function addToSplit(sessionId: string): void {
  if (!findSession(readModel().workspaces, sessionId)) {
    showToast({ tone: 'info', text: CLOSED_MEANWHILE })
    return
  }
  const change = afterDrop(readModel(), sessionId)
  if (change.kind === 'focus') changeModel({ activeSplitIndex: change.index })
  if (change.kind === 'layout') {
    changeModel(({ splitLayout, activeSessionId }) => ({
      splitLayout: { ...splitLayout, sessionIds: change.sessionIds },
      activeSessionId: splitLayout ? activeSessionId : null,
    }))
  }
}

/** Why the session can't be put beside what is on screen; null when it can. */
export function sideBySideBlocked(sessionId: string): string | null {
  const model = readModel()
  const { kind } = afterDrop(model, sessionId)
  if (kind === 'layout') return null
  if (kind === 'focus') return 'Already in split view'
  return model.splitLayout
    ? `Split view holds ${MAX_LINKED_SESSIONS} panes — close one first`
    : 'This is the session on screen'
}

/** Takes panes away. A session that is left alone needs no split. */
export function removeFromSplit(ids: readonly string[]): void {
  changeModel(({ splitLayout, activeSplitIndex, workspaces }) => {
    if (!splitLayout) return {}
    const { sessionIds, returnTo = null } = splitLayout
    const change = splitAfterRemoveAll(sessionIds, activeSplitIndex, ids, returnTo)
    if (change.kind === 'layout') {
      return {
        splitLayout: { ...splitLayout, sessionIds: change.sessionIds },
        activeSplitIndex: change.activeIndex,
      }
    }
    const entry = change.kind === 'single' && findSession(workspaces, change.sessionId)
    return {
      splitLayout: null,
      activeSplitIndex: 0,
      ...(entry && { activeWorkspaceId: entry.workspace.id, activeSessionId: entry.session.id }),
    }
  })
}

/** Two panes change places. The active place stays the same. */
export function handleSplitReorder(fromId: string, toId: string): void {
  changeModel(({ splitLayout }) => {
    if (!splitLayout?.sessionIds.includes(fromId) || !splitLayout.sessionIds.includes(toId)) return {}
    const swapped: Record<string, string> = { [fromId]: toId, [toId]: fromId }
    return {
      splitLayout: { ...splitLayout, sessionIds: splitLayout.sessionIds.map(id => swapped[id] ?? id) },
    }
  })
}

/** Turns to the pane of a session, if it has one. */
export function activatePane(paneId: string): void {
  const { splitLayout, activeSplitIndex } = readModel()
  const index = splitLayout?.sessionIds.indexOf(paneId) ?? -1
  if (index >= 0 && index !== activeSplitIndex) changeModel({ activeSplitIndex: index })
}
