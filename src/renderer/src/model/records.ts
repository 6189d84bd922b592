import type { WindowModel } from './model'

/** Takes sessions out of the model. One that was shown leaves nothing shown. */
export function withoutSessions(model: WindowModel, ids: ReadonlySet<string>): Partial<WindowModel> {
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
  }
}

/** Takes a workspace with its sessions out of the model. */
export function withoutWorkspace(model: WindowModel, workspaceId: string): Partial<WindowModel> {
  const { [workspaceId]: _, ...sessionOrders } = model.sessionOrders
  const isActive = model.activeWorkspaceId === workspaceId
  return {
    workspaces: model.workspaces.filter(workspace => workspace.id !== workspaceId),
    workspaceOrder: model.workspaceOrder.filter(id => id !== workspaceId),
    sessionOrders,
    ...(isActive ? { activeWorkspaceId: null, activeSessionId: null } : {}),
  }
}
