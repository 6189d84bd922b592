import type { SessionEntry } from '../records/lists'
import type { AppSettings } from '../records/settings'
import type { SidebarFolder, TerminalSession, Workspace } from '../records/workspaces'

/**
 * The ids of the workspaces that are listed under another one. A worktree whose parent was deleted isn't among
 * them, nor is one of the home workspace or a playground, which list none: it stands on its own.
 */
export function nestedWorktreeIds(workspaces: readonly Workspace[]): Set<string> {
  const parents = workspaces.filter(({ isHome, isPlayground }) => !isHome && !isPlayground)
  const ids = new Set(parents.map(workspace => workspace.id))
  return new Set(
    workspaces
      .filter(({ parentWorkspaceId }) => parentWorkspaceId && ids.has(parentWorkspaceId))
      .map(workspace => workspace.id),
  )
}

/** The home workspace first, the others from the oldest to the newest. */
export function workspacesInLoadOrder(workspaces: readonly Workspace[]): Workspace[] {
  const rank = (workspace: Workspace) => (workspace.isHome ? 0 : 1)
  return workspaces.toSorted((a, b) => rank(a) - rank(b) || a.createdAt - b.createdAt)
}

/** What the person wants to see in the sidebar. All of it goes on when it isn't shown. */
export type SidebarChoices = Pick<AppSettings, 'showWorktrees' | 'showPlayground' | 'showHomeWorkspace'>

/** The workspaces as the sidebar shows them from top to bottom. */
export function sidebarWorkspaceOrder(
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
  { showWorktrees = true, showPlayground = true, showHomeWorkspace = true }: SidebarChoices,
): Workspace[] {
  const nested = nestedWorktreeIds(workspaces)
  const worktreesOf = (parent: Workspace) =>
    workspaces.filter(({ id, parentWorkspaceId }) => parentWorkspaceId === parent.id && nested.has(id))
  const topLevel = workspaces.filter(
    workspace => !workspace.isHome && !workspace.isPlayground && !nested.has(workspace.id),
  )
  const unpinned = topLevel.filter(workspace => !workspace.isPinned)
  const folderIds = new Set(folders.map(folder => folder.id))
  const listed = [
    ...topLevel.filter(workspace => workspace.isPinned),
    ...folders.flatMap(folder => unpinned.filter(workspace => workspace.folderId === folder.id)),
    // One whose folder is gone must not be gone with it.
    ...unpinned.filter(({ folderId }) => !folderId || !folderIds.has(folderId)),
  ]
  return [
    ...(showHomeWorkspace ? workspaces.filter(workspace => workspace.isHome) : []),
    ...listed.flatMap(workspace => [workspace, ...(showWorktrees ? worktreesOf(workspace) : [])]),
    ...(showPlayground ? workspaces.filter(workspace => workspace.isPlayground) : []),
  ]
}

export function sessionsInSidebarOrder(
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
  choices: SidebarChoices,
): SessionEntry[] {
  return sidebarWorkspaceOrder(workspaces, folders, choices).flatMap(workspace =>
    workspace.sessions.map(session => ({ workspace, session })),
  )
}

/** The entries of the all-sessions list: pinned ones first, then those viewed most recently. */
export function orderForAllSessions(
  entries: readonly SessionEntry[],
  recentIds: readonly string[],
): SessionEntry[] {
  const unpinned = entries.filter(({ session }) => !session.isPinned)
  return [...entries.filter(({ session }) => session.isPinned), ...orderByRecent(unpinned, recentIds)]
}

function orderByRecent(entries: readonly SessionEntry[], recentIds: readonly string[]): SessionEntry[] {
  const byId = new Map(entries.map(entry => [entry.session.id, entry]))
  const recent = new Set(recentIds.flatMap(id => byId.get(id) ?? []))
  return [...recent, ...entries.filter(entry => !recent.has(entry))]
}

/** The session shown when the given one closes: the one before it, else the one after. */
export function neighborSession(
  sessions: readonly TerminalSession[],
  sessionId: string,
): TerminalSession | null {
  const index = sessions.findIndex(session => session.id === sessionId)
  return index < 0 ? null : (sessions[index - 1] ?? sessions[index + 1] ?? null)
}

export function mostRecentOtherSession(
  entries: readonly SessionEntry[],
  recentIds: readonly string[],
  closingId: string,
): SessionEntry | null {
  const byId = new Map(entries.map(entry => [entry.session.id, entry]))
  const id = recentIds.find(id => id !== closingId && byId.has(id))
  return id === undefined ? null : byId.get(id)!
}
