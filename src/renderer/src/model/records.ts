/*
 * Removes sessions or a whole workspace from the window's model, along with the orders, statuses
 * and active ids that refer to them. Both functions leave the given model as it is and answer only
 * the fields to put in its place. Ids that are not in the model do no harm.
 */
import { findWorkspace } from '../../../shared/records/lists'
import type { WindowModel } from './model'
import { withoutStatuses } from './session-status'

/** Takes sessions out of the model. One that was shown leaves nothing shown. */
export function withoutSessions(model: WindowModel, ids: ReadonlySet<string>) {
  // Decides for records, orders and the active session alike, so these can't disagree. A workspace
  // that loses nothing keeps its object.
  const stays = (id: string) => !ids.has(id)
  return {
    workspaces: model.workspaces.map(workspace =>
      workspace.sessions.every(session => stays(session.id))
        ? workspace
        : { ...workspace, sessions: workspace.sessions.filter(session => stays(session.id)) },
    ),
    sessionOrders: Object.fromEntries(
      Object.entries(model.sessionOrders).map(([workspaceId, order]) => [workspaceId, order?.filter(stays)]),
    ),
    activeSessionId: model.activeSessionId && stays(model.activeSessionId) ? model.activeSessionId : null,
    sessionStatuses: withoutStatuses(model.sessionStatuses, ids),
  }
}

/** Takes a workspace with its sessions out of the model. */
export function withoutWorkspace(model: WindowModel, workspaceId: string): Partial<WindowModel> {
  // Drops this workspace's order and copies the others.
  const { [workspaceId]: _, ...sessionOrders } = model.sessionOrders
  const isActive = model.activeWorkspaceId === workspaceId
  // The statuses are kept by session, so the ids are read from the record; an unknown workspace
  // has none.
  const sessions = findWorkspace(model.workspaces, workspaceId)?.sessions ?? []
  return {
    workspaces: model.workspaces.filter(workspace => workspace.id !== workspaceId),
    workspaceOrder: model.workspaceOrder.filter(id => id !== workspaceId),
    sessionOrders,
    sessionStatuses: withoutStatuses(model.sessionStatuses, new Set(sessions.map(({ id }) => id))),
    ...(isActive ? { activeWorkspaceId: null, activeSessionId: null } : {}),
  }
}
