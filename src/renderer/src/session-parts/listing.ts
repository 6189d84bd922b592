import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { unlistedSessionIds, withoutThreadSessions } from '../../../shared/organisation/relations'
import { sessionsInSidebarOrder } from '../../../shared/organisation/sidebar-order'
import type { SessionEntry } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import { sortedWorkspaces } from '../model/display-order'
import { useWindow } from '../model/model'
import { onScreenSessionIds } from '../model/on-screen'
import { useSessionRelations } from '../model/pushed/session-relations'

/** The workspaces as they are listed: without the sessions that no list shows, unless they are on screen. */
export function useListedWorkspaces(): readonly Workspace[] {
  const workspaces = useWindow(sortedWorkspaces)
  const relations = useSessionRelations()
  const unlisted = useMemo(() => unlistedSessionIds(relations, workspaces), [relations, workspaces])
  // The lists stay the same ones while the person goes from one listed session to the next.
  const shown = useWindow(useShallow(model => onScreenSessionIds(model).filter(id => unlisted.has(id))))
  return useMemo(() => withoutThreadSessions(workspaces, unlisted, shown), [workspaces, unlisted, shown])
}

/** The sessions of workspaces, in the order in which the sidebar shows those. */
export function useSessionsOf(workspaces: readonly Workspace[]): readonly SessionEntry[] {
  const folders = useWindow(model => model.folders)
  const settings = useWindow(model => model.settings)
  return useMemo(() => sessionsInSidebarOrder(workspaces, folders, settings), [workspaces, folders, settings])
}

/** Every session that lists show, those on screen like all others. */
export function useListedSessions(): readonly SessionEntry[] {
  const workspaces = useWindow(sortedWorkspaces)
  const relations = useSessionRelations()
  const listed = useMemo(
    () => withoutThreadSessions(workspaces, unlistedSessionIds(relations, workspaces)),
    [workspaces, relations],
  )
  return useSessionsOf(listed)
}
