import { sessionIdQuery } from '../../../../shared/organisation/session-links'
import { nestedWorktreeIds, type SidebarChoices } from '../../../../shared/organisation/sidebar-order'
import type { SessionEntry } from '../../../../shared/records/lists'
import type { SidebarFolder, Workspace } from '../../../../shared/records/workspaces'

const RANK_NAME_PREFIX = 0
const RANK_NAME_CONTAINS = 1
/** Something else of a project: its folder, or a worktree. */
const RANK_OTHER_FIELD = 2
const RANK_SESSION_ID = 3

/** How a query is compared: without blanks around it, and in lower case. */
export const wantedText = (query: string) => query.trim().toLowerCase()

/** Every project that has to do with the query, the best match first. */
export function findMatchingProjects(
  workspaces: readonly Workspace[],
  folders: readonly SidebarFolder[],
  query: string,
  { showWorktrees = true, showHomeWorkspace = true }: SidebarChoices,
): Workspace[] {
  const wanted = wantedText(query)
  if (!wanted) return []
  const has = (text: string | undefined) => text?.toLowerCase().includes(wanted) ?? false
  const nested = nestedWorktreeIds(workspaces)
  const matchingFolders = new Set(folders.filter(({ name }) => has(name)).map(({ id }) => id))
  const matchingWorktrees = showWorktrees
    ? workspaces.filter(({ id, name, branchName }) => nested.has(id) && (has(name) || has(branchName)))
    : []
  const parents = new Set(matchingWorktrees.map(worktree => worktree.parentWorkspaceId))

  return bestFirst(
    workspaces.filter(
      ({ id, isHome, isPlayground }) => !isPlayground && (showHomeWorkspace || !isHome) && !nested.has(id),
    ),
    ({ id, name, path, folderId }) => {
      const isRelated = has(path) || matchingFolders.has(folderId ?? '') || parents.has(id)
      return rankOfName(name, wanted) ?? (isRelated ? RANK_OTHER_FIELD : null)
    },
  )
}

/** Sessions by their names, and by the beginnings of their ids. */
export function findMatchingSessions(entries: readonly SessionEntry[], query: string): SessionEntry[] {
  const wanted = wantedText(query)
  if (!wanted) return []
  const id = sessionIdQuery(query)
  return bestFirst(entries, ({ session }) => {
    const hasId = id !== null && session.id.toLowerCase().startsWith(id)
    return rankOfName(session.name, wanted) ?? (hasId ? RANK_SESSION_ID : null)
  })
}

function rankOfName(name: string, wanted: string): number | null {
  const place = name.toLowerCase().indexOf(wanted)
  if (place < 0) return null
  return place === 0 ? RANK_NAME_PREFIX : RANK_NAME_CONTAINS
}

/** Those that have a rank, in its order; equals stay as they were. */
function bestFirst<Item>(items: readonly Item[], rankOf: (item: Item) => number | null): Item[] {
  return items
    .flatMap(item => {
      const rank = rankOf(item)
      return rank === null ? [] : [{ item, rank }]
    })
    .sort((a, b) => a.rank - b.rank)
    .map(({ item }) => item)
}
