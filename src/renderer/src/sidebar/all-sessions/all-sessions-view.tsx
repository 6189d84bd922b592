/*
 * Draws the sidebar's view of the sessions from all workspaces, with its toolbar, status summary
 * and selection bar. Labels and the threads switch are stored view state, picks live in the shared
 * sidebar state, and the status filter belongs to this component alone. useAllSessions turns the
 * filters into the shown entries, which go to a tree or a folder list, while the picks are split
 * into shown and hidden ones for the bar. Opening the threads replaces the list, hides the summary
 * and so ends the status filter too.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { SessionFolder } from '../../../../shared/organisation/session-folders'
import { orderForAllSessions } from '../../../../shared/organisation/sidebar-order'
import type { SessionEntry } from '../../../../shared/records/lists'
import { useScreenStatusCounts, useScreenStatusOptions } from '../../model/pushed/screen-status'
import { useSessionFolders } from '../../model/session-folders'
import { Button } from '../../ui/button'
import { SidebarList } from '../sidebar-list'
import { clearPicks, useSidebar } from '../sidebar-state'
import { changeView, NO_LABELS, useSidebarView, useStoredView } from '../sidebar-view'
import { SidebarThreads } from '../threads/threads'
import { ThreadsToggle } from '../threads/threads-toggle'
import { useAllChatThreads } from '../threads/use-chat-threads'
import { isFiltering, SessionLabelFilterButton } from '../toolbar/label-filter'
import { SidebarStatusSummary, type StatusFilter } from '../toolbar/status-summary'
import { SidebarToolbar } from '../toolbar/toolbar'
import styles from './all-sessions.module.css'
import { useRecentOrder } from './recent-order'
import { SessionSelectionBar } from './selection-bar'
import { SidebarAllSessions } from './session-folder-list'
import { SidebarSessionTree } from './session-tree'
import { useAllSessions, useKnownTags, useSessionForest } from './use-all-sessions'

interface AllSessionsViewProps {
  onShowSessions(sessionIds: readonly string[]): void
}

/** Every session of every workspace in one list. */
export function AllSessionsView({ onShowSessions }: AllSessionsViewProps) {
  const [statusFilter, setStatusFilter] = useState<StatusFilter | null>(null)
  const labels = useStoredView(view => view.labels)
  const threadsOpen = useStoredView(view => view.threadsOpen)
  const threads = useAllChatThreads(threadsOpen)
  const sessions = useAllSessions(statusFilter)
  const { labelledIds, shown, knownIds } = sessions
  const knownTags = useKnownTags()
  const pickedIds = useSidebar(state => state.pickedIds)
  const folders = useSessionFolders()

  const { statusSummary, markUnseenDone } = useScreenStatusOptions()
  const counts = useScreenStatusCounts(labelledIds)
  const hasSummary = counts.enabled && statusSummary && !threadsOpen
  // A number that was pressed must not leave an empty list behind.
  const canFilter =
    statusFilter !== null &&
    hasSummary &&
    (statusFilter !== 'done' || markUnseenDone) &&
    counts[statusFilter] > 0
  // Setting state during render makes React render again at once, before the children see a filter
  // that no longer holds. The next pass has null here, so it cannot loop. With 'done' pressed and
  // its count falling from 1 to 0, canFilter turns false and the whole list is back.
  if (statusFilter !== null && !canFilter) setStatusFilter(null)

  const list = useRef<HTMLDivElement>(null)
  const clearOnEscape = (event: KeyboardEvent) => {
    // Escape typed into a text field is left to that field, for instance while a name is being
    // edited.
    if (event.key !== 'Escape' || isTextField(event.target)) return
    // With nothing to clear, the key goes on untouched.
    if (pickedIds.length === 0 && statusFilter === null) return
    event.preventDefault()
    // One press undoes one thing: the picks go first, and a second press takes off the status
    // filter. Labels stay as they are.
    if (pickedIds.length > 0) {
      clearPicks()
      // Text fields returned above, so an input that gets here is a checkbox. The list takes the
      // focus from it, without scrolling, and goes on receiving keys.
      if (event.target instanceof HTMLInputElement) list.current?.focus({ preventScroll: true })
    } else setStatusFilter(null)
  }

  // Picks outlive the sessions they name, so ids that are no longer known are dropped before
  // anything is counted.
  const picked = pickedIds.filter(id => knownIds.has(id))
  const shownIds = new Set(shown.map(({ session }) => session.id))
  const clearFilters = () => {
    changeView({ labels: NO_LABELS })
    setStatusFilter(null)
  }
  // The session on screen can be renamed by keys, whatever the filters leave of the list.
  const isNameHidden = useSidebar(
    ({ renamingId: id }) => !threadsOpen && id !== null && knownIds.has(id) && !shownIds.has(id),
  )
  // As an effect event this can call the newest clearFilters without being a dependency, so the
  // effect below runs when isNameHidden changes and not on every render.
  const showName = useEffectEvent(clearFilters)
  useEffect(() => {
    if (isNameHidden) showName()
  }, [isNameHidden])
  // Filtering the picks, not the rows, keeps the order in which they were picked. With picks c, a,
  // b and b filtered out, the bar gets c, a and a hidden count of 1.
  const shownPicks = picked.filter(id => shownIds.has(id))
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys come from the buttons inside */}
      <div onKeyDown={clearOnEscape}>
        <SidebarToolbar isViewCovered={threadsOpen}>
          <ThreadsToggle
            isOpen={threadsOpen}
            waiting={threads.filter(({ status }) => status === 'waiting').length}
          />
          {!threadsOpen && (isFiltering(labels) || knownTags.length > 0 || sessions.hasRoles) && (
            <SessionLabelFilterButton knownTags={knownTags} />
          )}
        </SidebarToolbar>
        {hasSummary && (
          <SidebarStatusSummary sessionIds={labelledIds} filter={statusFilter} onFilter={setStatusFilter} />
        )}
      </div>
      <SidebarList ref={list} data-all-sessions onKeyDown={clearOnEscape}>
        {threadsOpen ? (
          <SidebarThreads threads={threads} />
        ) : sessions.all.length === 0 ? (
          <p className={styles.empty}>No sessions yet</p>
        ) : shown.length === 0 ? (
          <div className={styles.empty}>
            No session matches the filter.
            <Button size="small" onClick={clearFilters}>
              Clear filter
            </Button>
          </div>
        ) : (
          <Sessions
            shown={shown}
            folders={folders}
            knownIds={knownIds}
            isNarrowed={isFiltering(labels) || statusFilter !== null}
            list={list}
          />
        )}
      </SidebarList>
      <SessionSelectionBar
        selected={shownPicks}
        hiddenCount={picked.length - shownPicks.length}
        onShowSessions={onShowSessions}
      />
    </>
  )
}

/**
 * A checkbox is an input too, but Escape means nothing to it, so it does not count.
 */
const isTextField = (target: EventTarget) =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.type !== 'checkbox')

interface SessionsProps {
  shown: readonly SessionEntry[]
  folders: readonly SessionFolder[]
  knownIds: ReadonlySet<string>
  /** A filter is on. */
  isNarrowed: boolean
  list: React.RefObject<HTMLElement | null>
}

function Sessions(props: SessionsProps) {
  // Tree and List call different hooks, so each is a component of its own. A condition around the
  // hooks themselves would break React's rule that their order stays the same.
  return useSidebarView() === 'tree' ? <Tree {...props} /> : <List {...props} />
}

function Tree({ shown, knownIds }: SessionsProps) {
  return <SidebarSessionTree forest={useSessionForest(shown)} knownIds={knownIds} canPick />
}

function List({ shown, folders, isNarrowed, list }: SessionsProps) {
  // The list element is handed on because the order must hold still while the pointer is over it.
  const entries = orderForAllSessions(shown, useRecentOrder(list))
  // Under a filter, folders without a matching session are left out. Without one, empty folders
  // stay, so that sessions can still be dropped on them.
  const withRows = new Set(shown.map(({ session }) => session.sessionFolderId))
  return (
    <SidebarAllSessions
      entries={entries}
      sessionFolders={isNarrowed ? folders.filter(({ id }) => withRows.has(id)) : folders}
      canPick
    />
  )
}
