/*
 * Looks a session up by its id across the stored workspaces and keeps it paired with its
 * workspace, whose path is needed when the session has no folder.
 */
import type { TerminalSession, Workspace } from '../../shared/records/workspaces'

export interface StoredSession {
  workspace: Workspace
  session: TerminalSession
}

export function findSession(workspaces: readonly Workspace[], sessionId: string): StoredSession | null {
  for (const workspace of workspaces) {
    const session = workspace.sessions.find(({ id }) => id === sessionId)
    if (session) return { workspace, session }
  }
  return null
}

/** Where the session's terminal starts. */
export function sessionFolder({ workspace, session }: StoredSession): string {
  // An empty `cwd` counts as none, which `??` would let through.
  return session.cwd || workspace.path
}
