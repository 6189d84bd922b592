import { useMemo, useState } from 'react'
import type { Workspace } from '../../../../shared/records/workspaces'
import { readStoredIds, writeStorage } from '../../model/local-storage'

const STORAGE_KEY = 'sidebar-folded-workspaces'

/**
 * The workspaces and worktrees that are open. What is kept are the folded ones, so that a new workspace starts
 * open, with its first session in sight.
 */
export function useExpandedWorkspaces(workspaces: readonly Workspace[]) {
  const [folded, setFolded] = useState(() => new Set(readStoredIds(STORAGE_KEY)))
  const expanded: ReadonlySet<string> = useMemo(
    () => new Set(workspaces.map(({ id }) => id).filter(id => !folded.has(id))),
    [workspaces, folded],
  )
  const setExpanded = (open: ReadonlySet<string>) => {
    const next = workspaces.map(({ id }) => id).filter(id => !open.has(id))
    setFolded(new Set(next))
    writeStorage(STORAGE_KEY, JSON.stringify(next))
  }
  const toggleExpand = (id: string) => {
    const open = new Set(expanded)
    if (!open.delete(id)) open.add(id)
    setExpanded(open)
  }
  return { expanded, setExpanded, toggleExpand }
}
