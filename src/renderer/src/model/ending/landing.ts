/*
 * Chooses the session to show in place of one that ends, without changing the model itself. The
 * tab row or the recently viewed sessions are tried first if the caller wants that, and the
 * neighbor in the same workspace is the fallback for both. Sessions that end at the same time are
 * filtered out on each path.
 */
import {
  type SessionRelation,
  unlistedSessionIds,
  withoutThreadSessions,
} from '../../../../shared/organisation/relations'
import { closeSessionTab } from '../../../../shared/organisation/session-tabs'
import { mostRecentOtherSession, neighborSession } from '../../../../shared/organisation/sidebar-order'
import { findSession, findWorkspace, type SessionEntry } from '../../../../shared/records/lists'
import { sortedWorkspaces } from '../display-order'
import { readModel } from '../model'
import { readSessionTabs } from '../tabs/session-tabs'

/** Where the view goes when the session on screen ends. */
export type Landing = 'tab' | 'recent' | 'neighbor'

/** The session to show next; none of those that end. */
export async function landingAfter(
  workspaceId: string,
  sessionId: string,
  ending: readonly string[],
  landing: Landing,
  relations: readonly SessionRelation[],
): Promise<SessionEntry | null> {
  const workspaces = sortedWorkspaces(readModel())
  // The ending session itself stays in the lists, since its place decides who is next to it. With
  // a, b and c, where a and b end, b is looked up in [b, c] and gives way to c.
  const stays = (id: string) => id === sessionId || !ending.includes(id)

  if (landing === 'tab') {
    const { neighbor } = closeSessionTab(readSessionTabs().ids.filter(stays), sessionId)
    const entry = findSession(workspaces, neighbor)
    if (entry) return entry
  }
  if (landing === 'recent') {
    // All workspaces are searched here, so the view may move to another one.
    const entries = workspaces
      .flatMap(workspace => workspace.sessions.map(session => ({ workspace, session })))
      .filter(({ session }) => stays(session.id))
    const entry = mostRecentOtherSession(entries, await recentSessionIds(), sessionId)
    if (entry) return entry
  }

  const listed = withoutThreadSessions(workspaces, unlistedSessionIds(relations, workspaces), [sessionId])
  const workspace = findWorkspace(listed, workspaceId)
  const left = workspace?.sessions.filter(session => stays(session.id))
  const session = left && neighborSession(left, sessionId)
  // Null means that the workspace is unknown or has no other session to offer.
  return workspace && session ? { workspace, session } : null
}

async function recentSessionIds(): Promise<string[]> {
  // Without the await, a rejected request would leave this function before the catch could turn it
  // into an empty list.
  try {
    return await window.api.getRecentSessions()
  } catch (error) {
    console.error('Failed to read the recently viewed sessions:', error)
    return []
  }
}
