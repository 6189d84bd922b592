import { applySessionLabels, type SessionLabelChange, type SessionLabels } from '../../shared/records/labels'
import { inGivenOrder } from '../../shared/records/order'
import { parseSessionWorkRole } from '../../shared/records/session-roles'
import type { TerminalSession } from '../../shared/records/workspaces'
import { type RecordStore, storedWorkspaces } from './store'
import { findSession } from './stored-session'
import { changeWorkspace } from './workspaces'

/** What has to happen around the removal of a session. */
export interface SessionRemoval {
  /** Called while the session is still stored. */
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
  const workspace = storedWorkspaces(store).find(workspace => workspace.id === workspaceId)
  if (!workspace) return false
  if (workspace.sessions.some(session => session.id === sessionId)) {
    removal.forgetSession(sessionId)
    changeWorkspace(store, workspaceId, workspace => {
      workspace.sessions = workspace.sessions.filter(session => session.id !== sessionId)
      return true
    })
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
  return changeSession(store, workspaceId, sessionId, session => {
    session.name = name
    return true
  })
}

/** Without `morePages` the memo's further pages stay as they are. */
export function updateSessionMemo(
  store: RecordStore,
  workspaceId: string,
  sessionId: string,
  memo: string,
  morePages?: unknown,
): boolean {
  return changeSession(store, workspaceId, sessionId, session => {
    session.memo = memo
    if (Array.isArray(morePages)) {
      const pages = morePages.filter(page => typeof page === 'string')
      if (pages.length > 0) session.memoPages = pages
      else delete session.memoPages
    }
    return true
  })
}

export function reorderSessions(store: RecordStore, workspaceId: string, sessionIds: string[]): boolean {
  return changeWorkspace(store, workspaceId, workspace => {
    workspace.sessions = inGivenOrder(workspace.sessions, sessionIds)
    return true
  })
}

/** Answers whether the session is pinned now. */
export function togglePinSession(store: RecordStore, workspaceId: string, sessionId: string): boolean {
  return changeSession(store, workspaceId, sessionId, session => {
    if (session.isPinned) delete session.isPinned
    else session.isPinned = true
    return session.isPinned === true
  })
}

/** Answers the labels as stored now; null for an unknown session or role. */
export function setSessionLabels(
  store: RecordStore,
  sessionId: string,
  change: SessionLabelChange,
): SessionLabels | null {
  if (change.role !== undefined && parseSessionWorkRole(change.role) === 'invalid') return null
  const workspaces = storedWorkspaces(store)
  const session = findSession(workspaces, sessionId)?.session
  if (!session) return null
  if (applySessionLabels(session, change)) store.set('workspaces', workspaces)
  return { role: session.role ?? null, tags: session.tags ?? [] }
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

function changeSession(
  store: RecordStore,
  workspaceId: string,
  sessionId: string,
  change: (session: TerminalSession) => boolean,
): boolean {
  const workspaces = storedWorkspaces(store)
  const session = workspaces
    .find(workspace => workspace.id === workspaceId)
    ?.sessions.find(session => session.id === sessionId)
  if (!session) return false
  const answer = change(session)
  store.set('workspaces', workspaces)
  return answer
}
