/*
 * Finds what a query matches and draws it in the sidebar. `useSearchResults` takes workspaces,
 * folders, settings and sessions from the window's model and lets the two finders rank them.
 * `SidebarSearchResults` gets the outcome as a prop, so the same object can also serve the Enter
 * key, and draws projects before sessions.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react'
import type { SessionEntry } from '../../../../shared/records/lists'
import type { Workspace } from '../../../../shared/records/workspaces'
import { sortedWorkspaces } from '../../model/display-order'
import { useWindow } from '../../model/model'
import { useSessionsOf } from '../../session-parts/listing'
import { SidebarSessionList } from '../all-sessions/session-list'
import { RowBoundary } from '../row-boundary'
import { SidebarList } from '../sidebar-list'
import { requestSidebarSearch } from '../sidebar-state'
import { groupWorkspaces } from '../workspaces/groups'
import { WorkspaceItem } from '../workspaces/workspace-item'
import { markMatches } from './mark-matches'
import { findMatchingProjects, findMatchingSessions, wantedText } from './matches'
import styles from './search.module.css'

export interface SearchResults {
  projects: readonly Workspace[]
  sessions: readonly SessionEntry[]
}

/** Searches everything, also sessions that the lists leave out, such as reply threads. */
export function useSearchResults(query: string): SearchResults {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const settings = useWindow(model => model.settings)
  // The settings narrow only the projects: sessions are looked for in all of `workspaces`, also in
  // those that the project finder leaves out.
  const entries = useSessionsOf(workspaces)
  return useMemo(
    () => ({
      projects: findMatchingProjects(workspaces, folders, query, settings),
      sessions: findMatchingSessions(entries, query),
    }),
    [workspaces, folders, settings, entries, query],
  )
}

/** What has to do with the query, in place of the list. */
export function SidebarSearchResults({ query, results }: { query: string; results: SearchResults }) {
  const { projects, sessions } = results
  // Worktrees are grouped from `workspaces`, not from the results, so a found project can list
  // worktrees that don't match the query themselves.
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const showWorktrees = useWindow(({ settings }) => settings.showWorktrees ?? true)
  const { worktreesOf } = useMemo(
    () => groupWorkspaces(workspaces, folders, showWorktrees),
    [workspaces, folders, showWorktrees],
  )
  const list = useRef<HTMLDivElement>(null)
  // There is no dependency list on purpose of the rows: they can change while the query stays, so
  // the marks are set anew after each render of this list. What `markMatches` returns is the
  // cleanup before the next run.
  useEffect(() => markMatches(list.current!, wantedText(query)))
  return (
    <SidebarList ref={list} data-search-results onKeyDown={returnToField}>
      {projects.length + sessions.length === 0 && (
        <p className={styles.nothing}>{`No projects or sessions match “${query.trim()}”`}</p>
      )}
      {projects.length > 0 && <SidebarGroupHeading count={projects.length} label="project" />}
      {projects.map(workspace => (
        <RowBoundary key={workspace.id} of={workspace}>
          <WorkspaceItem
            workspace={workspace}
            worktrees={worktreesOf(workspace.id)}
            isPinned={workspace.isPinned}
          />
        </RowBoundary>
      ))}
      {sessions.length > 0 && (
        <>
          <SidebarGroupHeading count={sessions.length} label="session" />
          <SidebarSessionList entries={sessions} />
        </>
      )}
    </SidebarList>
  )
}

/**
 * A count of 1 gives “1 project”, a count of 2 “2 projects”.
 */
const SidebarGroupHeading = ({ count, label }: { count: number; label: string }) => (
  <h3 className={styles.heading}>{`${count} ${label}${count === 1 ? '' : 's'}`}</h3>
)

/** From the first one, the way up leads back to the search. */
function returnToField({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): void {
  // The target has to be the very first row button in the list; from another row, or a control
  // inside one, nothing is done here.
  if (key === 'ArrowUp' && target === currentTarget.querySelector('[data-row-button]')) requestSidebarSearch()
}
