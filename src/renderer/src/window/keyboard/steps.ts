import type { SessionEntry } from '../../../../shared/records/lists'
import type { Workspace } from '../../../../shared/records/workspaces'

/** 1 for the next, -1 for the previous. */
export type Direction = 1 | -1

/** The next session of the workspace in view, around both ends. */
export function stepSession(
  workspace: Workspace | undefined,
  currentId: string | null,
  direction: Direction,
): SessionEntry | null {
  if (!workspace) return null
  const session = step(workspace.sessions, session => session.id === currentId, direction)
  return session ? { workspace, session } : null
}

/** The first session of the next workspace that has any. */
export function stepWorkspace(
  workspaces: readonly Workspace[],
  currentId: string | null,
  direction: Direction,
): SessionEntry | null {
  const withSessions = workspaces.filter(workspace => workspace.sessions.length > 0)
  const workspace = step(withSessions, workspace => workspace.id === currentId, direction)
  return workspace ? { workspace, session: workspace.sessions[0]! } : null
}

/** The first item when none is the current one. */
function step<Item>(
  items: readonly Item[],
  isCurrent: (item: Item) => boolean,
  direction: Direction,
): Item | undefined {
  const index = items.findIndex(isCurrent)
  return index < 0 ? items[0] : items[(index + direction + items.length) % items.length]
}
