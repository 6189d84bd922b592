import type { SessionEntry } from '../../../shared/organisation/sidebar-order'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import type { WindowModel } from './model'

type Workspaces = readonly Workspace[]

export function findWorkspace(workspaces: Workspaces, workspaceId: string | null): Workspace | undefined {
  return workspaces.find(workspace => workspace.id === workspaceId)
}

/** The session with the workspace that holds it. */
export function findSession(workspaces: Workspaces, sessionId: string | null): SessionEntry | undefined {
  for (const workspace of workspaces) {
    const session = workspace.sessions.find(session => session.id === sessionId)
    if (session) return { workspace, session }
  }
  return undefined
}

export function withWorkspace(
  workspaces: Workspaces,
  workspaceId: string,
  change: (workspace: Workspace) => Workspace,
): Workspaces {
  return workspaces.map(workspace => (workspace.id === workspaceId ? change(workspace) : workspace))
}

export function withSession(
  workspaces: Workspaces,
  sessionId: string,
  change: (session: TerminalSession) => TerminalSession,
): Workspaces {
  return workspaces.map(workspace =>
    workspace.sessions.some(session => session.id === sessionId)
      ? {
          ...workspace,
          sessions: workspace.sessions.map(session => (session.id === sessionId ? change(session) : session)),
        }
      : workspace,
  )
}

/** Adds the session at the end of its workspace, unless it is there already. */
export function withNewSession(
  workspaces: Workspaces,
  workspaceId: string,
  session: TerminalSession,
): Workspaces {
  return withWorkspace(workspaces, workspaceId, workspace =>
    workspace.sessions.some(({ id }) => id === session.id)
      ? workspace
      : { ...workspace, sessions: [...workspace.sessions, session] },
  )
}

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
