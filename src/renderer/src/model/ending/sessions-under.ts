/*
 * Finds the sessions below a given one by building the sidebar's list from the current model and
 * the relations passed in, then picking from it. Folders and settings take part in the order, so
 * the answer holds for the moment of the call and should not be kept.
 */
import {
  type SessionRelation,
  unlistedSessionIds,
  withoutThreadSessions,
} from '../../../../shared/organisation/relations'
import { sessionsBelow } from '../../../../shared/organisation/session-forest'
import { orderForAllSessions, sessionsInSidebarOrder } from '../../../../shared/organisation/sidebar-order'
import type { SessionEntry } from '../../../../shared/records/lists'
import { sortedWorkspaces } from '../display-order'
import { readModel } from '../model'

/** The sessions that the sidebar lists under one, which may end with it. */
export function sessionsUnder(
  sessionId: string,
  relations: readonly SessionRelation[],
): readonly SessionEntry[] {
  const model = readModel()
  const workspaces = sortedWorkspaces(model)
  const listed = withoutThreadSessions(workspaces, unlistedSessionIds(relations, workspaces))
  const entries = sessionsInSidebarOrder([...listed], model.folders, model.settings)
  return sessionsBelow(relations, sessionId, orderForAllSessions(entries, []))
}
