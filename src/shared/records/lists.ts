import type { TerminalSession, Workspace } from './workspaces'

type Workspaces = readonly Workspace[]

/** A session with the workspace that holds it. */
export interface SessionEntry {
  workspace: Workspace
  session: TerminalSession
}

/** A session, and which workspace it is in. */
export interface SessionPlace {
  workspace: Pick<Workspace, 'id' | 'path'>
  session: TerminalSession
}

export function findWorkspace(workspaces: Workspaces, workspaceId: string | null): Workspace | undefined {
  return workspaces.find(workspace => workspace.id === workspaceId)
}

export function findSession(workspaces: Workspaces, sessionId: string | null): SessionEntry | undefined {
  for (const workspace of workspaces) {
    const session = workspace.sessions.find(session => session.id === sessionId)
    if (session) return { workspace, session }
  }
  return undefined
}

/** Where a workspace's new sessions start. */
export function newSessionFolder({ path, subFolder }: Pick<Workspace, 'path' | 'subFolder'>): string {
  return subFolder ? `${path}/${subFolder}` : path
}

/** Where the session's terminal starts. */
export function sessionFolder({ workspace, session }: SessionPlace): string {
  return session.cwd || workspace.path
}

/** The records with one changed, if it is among them. */
export function withRecord<Item extends { id: string }>(
  items: readonly Item[],
  id: string,
  change: (item: Item) => Item,
): Item[] {
  return items.map(item => (item.id === id ? change(item) : item))
}

export function withSession(
  workspaces: Workspaces,
  sessionId: string,
  change: (session: TerminalSession) => TerminalSession,
): Workspace[] {
  return workspaces.map(workspace =>
    workspace.sessions.some(session => session.id === sessionId)
      ? { ...workspace, sessions: withRecord(workspace.sessions, sessionId, change) }
      : workspace,
  )
}

/** Adds the session at the end of its workspace, unless it is there already. */
export function withNewSession(
  workspaces: Workspaces,
  workspaceId: string,
  session: TerminalSession,
): Workspace[] {
  return withRecord(workspaces, workspaceId, workspace =>
    workspace.sessions.some(({ id }) => id === session.id)
      ? workspace
      : { ...workspace, sessions: [...workspace.sessions, session] },
  )
}
