/*
 * Draws the bar at the top of the sidebar: title, inbox, search, the buttons for the current view,
 * and the one that closes the sidebar. The stored mode decides between two sets of buttons, one
 * for workspaces and one for all sessions. Nothing is kept here: each part reads the shared stores
 * through hooks, and clicks change those stores, which draws the bar again. What an inbox entry
 * stands for is passed up through `onShowSessions`.
 */
import { ListChevronsDownUp, ListChevronsUpDown, PanelLeftClose, Plus, Search } from 'lucide-react'
import { InboxButton } from '../inbox/inbox-button'
import { changeModel, useWindow } from '../model/model'
import { sessionFolderActions, useSessionFolders } from '../model/session-folders'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import { IconButton } from '../ui/button'
import { TRAFFIC_LIGHTS_CLEAR_X } from '../ui/window-controls'
import { addFolder } from './add-folder'
import { SidebarMoreMenu } from './menus/more-menu'
import styles from './sidebar-header.module.css'
import { closeSearch, openDialog, requestSidebarSearch, useSidebar } from './sidebar-state'
import { changeView, useSidebarView, useStoredView } from './sidebar-view'
import { useSidebarCollapseAll } from './workspaces/collapse-all'

/**
 * This and the gap are taken off the width that the window buttons need. If that width is 0, the
 * sum is 0 - 8 - 8 = -16, which is raised to 0, and then there is no spacer.
 */
const HEADER_INSET = 8
const HEADER_GAP = 8
/** Keeps the title clear of the window buttons of macOS. */
const LIGHTS_SPACER = Math.max(0, TRAFFIC_LIGHTS_CLEAR_X - HEADER_INSET - HEADER_GAP)

export function SidebarHeader({ onShowSessions }: { onShowSessions(sessionIds: readonly string[]): void }) {
  // The mode is 'all' for the list as well as the tree, so both get the same title and buttons.
  const isInAll = useStoredView(view => view.mode === 'all')
  const isSplit = useWindow(model => model.splitLayout !== null)
  const withKeys = useShortcutHint()
  return (
    <header className={styles.header}>
      {LIGHTS_SPACER > 0 && <span style={{ flex: `0 1 ${LIGHTS_SPACER}px` }} />}
      <SidebarTitle title={isInAll ? 'All sessions' : 'Workspaces'} />
      <InboxButton compact={isSplit} onShowSession={id => onShowSessions([id])} />
      <SearchToggle />
      {isInAll ? <SessionFolderButtons /> : <WorkspaceButtons />}
      <IconButton
        title={withKeys('Close Sidebar', 'toggleSidebar')}
        aria-label="Close Sidebar"
        onClick={() => changeModel({ isSidebarOpen: false })}
      >
        <PanelLeftClose size={16} />
      </IconButton>
    </header>
  )
}

function SearchToggle() {
  // An empty query still counts as open; only null means that the search is closed.
  const isOpen = useSidebar(({ query }) => query !== null)
  const withKeys = useShortcutHint()
  return (
    <IconButton
      title={withKeys('Search projects and sessions', 'searchSessions', false)}
      aria-label="Search projects and sessions"
      aria-pressed={isOpen}
      onClick={isOpen ? closeSearch : requestSidebarSearch}
    >
      <Search size={16} />
    </IconButton>
  )
}

function WorkspaceButtons() {
  const { anyExpanded, toggleCollapseAll } = useSidebarCollapseAll()
  return (
    <>
      <SidebarMoreMenu
        folderKind="workspace"
        collapse={{ anyExpanded, onToggle: toggleCollapseAll }}
        onNewFolder={() => openDialog({ kind: 'new-folder', of: 'workspaces' })}
      />
      <IconButton title="Add Workspace" onClick={addFolder}>
        <Plus size={16} />
      </IconButton>
    </>
  )
}

function SessionFolderButtons() {
  const folders = useSessionFolders()
  // This asks for the view that is shown, not the stored layout: a stored tree becomes 'list' when
  // the setting for the tree is off.
  const isInFolders = useSidebarView() === 'list'
  const areThreadsOpen = useStoredView(view => view.threadsOpen)
  const isNoFolderOpen = useStoredView(view => view.noFolderExpanded)
  // One open group is enough to make the button collapse. With three closed folders and "No
  // folder" open, it calls `setAll(false)`, and only the next click expands everything.
  const anyOpen = isNoFolderOpen || folders.some(folder => folder.isExpanded)
  // The folders keep their own open state, while the group of sessions in no folder is part of the
  // stored view. Both have to be set, or `anyOpen` could stay true after collapsing.
  const setAll = (isExpanded: boolean) => {
    const ids = folders.map(({ id }) => id)
    void sessionFolderActions.setExpanded(ids, isExpanded)
    changeView({ noFolderExpanded: isExpanded })
  }
  return (
    <>
      <SidebarMoreMenu
        folderKind="session"
        onNewFolder={() => openDialog({ kind: 'new-folder', of: 'sessions' })}
        onAddWorkspace={addFolder}
      />
      {folders.length > 0 && isInFolders && !areThreadsOpen && (
        <IconButton
          title={anyOpen ? 'Collapse all session folders' : 'Expand all session folders'}
          onClick={() => setAll(!anyOpen)}
        >
          {anyOpen ? <ListChevronsDownUp size={16} /> : <ListChevronsUpDown size={16} />}
        </IconButton>
      )}
    </>
  )
}

/** Beside window buttons a title is shown whole or not at all: one that doesn't fit wraps out of sight. */
function SidebarTitle({ title }: { title: string }) {
  // Without window buttons to avoid, a long title may simply be cut off.
  if (LIGHTS_SPACER === 0) return <h2 className={`truncate ${styles.title}`}>{title}</h2>
  return (
    <h2 className={`${styles.title} ${styles.wholeOrNot}`}>
      <span>{title}</span>
    </h2>
  )
}
