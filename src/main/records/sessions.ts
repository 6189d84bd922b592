import { isSameMemo, memoPagesOf, mergeMemos } from '../../shared/memo'
import { pinnedSession, renamed, sessionWithMemo } from '../../shared/records/changes'
import {
  applySessionLabels,
  LABEL_NAMES,
  labelsOf,
  readLabel,
  type SessionLabelChange,
  type SessionLabels,
} from '../../shared/records/labels'
import { findSession, findWorkspace, withSession } from '../../shared/records/lists'
import { inGivenOrder } from '../../shared/records/order'
import type { TerminalSession } from '../../shared/records/workspaces'
import { type RecordStore, storedWorkspaces } from './store'
import { changeWorkspace } from './workspaces'

/** What has to happen around the removal of a session. */
export interface SessionRemoval {
  /** Ends what runs in the session and drops what is kept of it. Called while it is still stored. */
  forgetSession(sessionId: string): void
  /** Removes a workspace that an agent registered for its sessions only, once it has none. */
  removeIfSpentEphemeral(workspaceId: string): void
}

export function removeSession(
  store: RecordStore,
  removal: SessionRemoval,
  workspaceId: string,
  sessionId: string,
): boolean {
  const workspace = findWorkspace(storedWorkspaces(store), workspaceId)
  if (!workspace) return false
  if (workspace.sessions.some(session => session.id === sessionId)) {
    removal.forgetSession(sessionId)
    changeWorkspace(store, workspaceId, workspace => ({
      ...workspace,
      sessions: workspace.sessions.filter(session => session.id !== sessionId),
    }))
  }
  removal.removeIfSpentEphemeral(workspaceId)
  return true
}

export function renameSession(
  store: RecordStore,
  workspaceId: string,
  sessionId: string,
  name: string,
): boolean {
  return changeSession(store, workspaceId, sessionId, session => renamed(session, name)) !== null
}

/**
 * Without `morePages` the memo's further pages stay as they are. What others have written since the memo that this one
 * began from stays, too; the answer is then the whole memo.
 */
export function updateSessionMemo(
  store: RecordStore,
  workspaceId: string,
  sessionId: string,
  memo: string,
  morePages?: unknown,
  base?: readonly string[] | null,
): boolean | string[] {
  const pages = Array.isArray(morePages) ? morePages.filter(page => typeof page === 'string') : undefined
  let isAsWritten = true
  const changed = changeSession(store, workspaceId, sessionId, session => {
    const written = sessionWithMemo(session, memo, pages)
    if (!base) return written
    const mine = memoPagesOf(written.memo, written.memoPages)
    const merged = mergeMemos({ base, mine }, memoPagesOf(session.memo, session.memoPages)).pages
    isAsWritten = isSameMemo(merged, mine)
    const [first = '', ...more] = merged
    return sessionWithMemo(session, first, more)
  })
  return changed !== null && (isAsWritten || memoPagesOf(changed.memo, changed.memoPages))
}

export function reorderSessions(store: RecordStore, workspaceId: string, sessionIds: string[]): boolean {
  const changed = changeWorkspace(store, workspaceId, workspace => ({
    ...workspace,
    sessions: inGivenOrder(workspace.sessions, sessionIds),
  }))
  return changed !== null
}

/** Answers whether the session is pinned now. */
export function togglePinSession(store: RecordStore, workspaceId: string, sessionId: string): boolean {
  const changed = changeSession(store, workspaceId, sessionId, session =>
    pinnedSession(session, !session.isPinned),
  )
  return changed?.isPinned === true
}

/** Answers the labels as stored now; null for an unknown session, and for what is no label. */
export function setSessionLabels(
  store: RecordStore,
  sessionId: string,
  change: SessionLabelChange,
): SessionLabels | null {
  if (LABEL_NAMES.some(name => change[name] !== undefined && readLabel(name, change[name]) === undefined))
    return null
  const workspaces = storedWorkspaces(store)
  const session = findSession(workspaces, sessionId)?.session
  if (!session) return null
  if (applySessionLabels(session, change)) store.set('workspaces', workspaces)
  return labelsOf(session)
}

/** Answers whether the session still had the mark. */
export function clearOpenInChat(store: RecordStore, sessionId: string): boolean {
  const workspaces = storedWorkspaces(store)
  const session = findSession(workspaces, sessionId)?.session
  if (!session?.openInChat) return false
  delete session.openInChat
  store.set('workspaces', workspaces)
  return true
}

/** Changes one session and stores it. Answers the session as it is now; null for an unknown one. */
function changeSession(
  store: RecordStore,
  workspaceId: string,
  sessionId: string,
  change: (session: TerminalSession) => TerminalSession,
): TerminalSession | null {
  const workspaces = storedWorkspaces(store)
  const entry = findSession(workspaces, sessionId)
  if (entry?.workspace.id !== workspaceId) return null
  const changed = change(entry.session)
  store.set(
    'workspaces',
    withSession(workspaces, sessionId, () => changed),
  )
  return changed
}
