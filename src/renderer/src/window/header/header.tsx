/*
 * Draws the bar at the top of the main window: the way back to a closed sidebar, the history and
 * path of the active session, and the action buttons. A split takes most of it away and leaves the
 * sidebar opener, the checklists, the slot for further actions, the related sessions and the
 * review, shrunk where they are buttons of this bar. Many buttons are wrapped in `Shown`, which
 * asks the settings whether to draw them; the settings button isn't, so it is there whenever there
 * is no split.
 */
import { FileDiff, GitBranch, Monitor, PanelLeftOpen, Repeat, Search } from 'lucide-react'
import type { ReactNode } from 'react'
import { LOOP_TAB_ID, MONITOR_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { findWorkspace } from '../../../../shared/records/lists'
import { HeaderChecklists } from '../../checklists/header-checklists'
import { openFileSearch } from '../../files/search/search-state'
import { InboxButton } from '../../inbox/inbox-button'
import { sortedWorkspaces } from '../../model/display-order'
import { type HeaderButtonId, headerButtonShown } from '../../model/header-buttons'
import { changeModel, useWindow } from '../../model/model'
import { viewedSessionId, viewedWorkspaceId } from '../../model/on-screen'
import { togglePageTab } from '../../model/tabs/page-tabs'
import { SettingsButton } from '../../settings/settings-button'
import { useShortcutHint } from '../../shortcuts/active-shortcuts'
import { openSourceControl } from '../../source-control/panel/panel-state'
import { openReview } from '../../source-control/review/review-state'
import { IconButton } from '../../ui/button'
import { MAIN_HEADER_LIGHTS_SPACER } from '../../ui/window-controls'
import { APP_PAGES } from '../pages/pages'
import { showSessions } from '../show-sessions'
import { Slot } from '../slots'
import { AiMark } from './ai-mark'
import { buildSessionBreadcrumb } from './breadcrumb'
import styles from './header.module.css'
import { ParentSessionButton } from './parent-session-button'
import { RelatedSessionsButton } from './related-sessions-button'
import { SessionBreadcrumb } from './session-breadcrumb'
import { SessionHistoryButtons } from './session-history-buttons'
import { ViewToggle } from './view-toggle'

/** Above everything. Panes have headers of their own, which leave this one little to say. */
export function Header() {
  const isSidebarOpen = useWindow(model => model.isSidebarOpen)
  // Passed down as `isCompact`, which turns medium buttons with icons of 16 into tiny ones with
  // icons of 14.
  const isSplit = useWindow(model => model.splitLayout !== null)
  // Also the key of the view toggle and the parent button, so that each session gets fresh
  // instances and no state is carried from one to the next.
  const sessionId = useWindow(model => model.activeSessionId)
  // Decides about the related sessions, whose button also stays in a split. The buttons that go by
  // `sessionId` are left out there.
  const viewedId = useWindow(viewedSessionId)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: as on any title bar, a press leaves the keyboard alone
    <header className={styles.header} data-compact={isSplit} onMouseDown={event => event.preventDefault()}>
      <div className={styles.start}>
        {!isSidebarOpen && <OpenSidebar isCompact={isSplit} />}
        {!isSplit && sessionId !== null && <SessionHistoryButtons />}
        {!isSplit && <ViewedPath />}
      </div>
      <div className={styles.actions}>
        {!isSplit && sessionId !== null && (
          <Shown id="viewToggle">
            <ViewToggle key={sessionId} sessionId={sessionId} labels />
          </Shown>
        )}
        <Checklists isCompact={isSplit} />
        <Slot name="headerActions" />
        {viewedId !== null && (
          <Shown id="related">
            <RelatedSessionsButton isCompact={isSplit} />
          </Shown>
        )}
        {!isSplit && sessionId !== null && (
          <Shown id="parentSession">
            <ParentSessionButton key={sessionId} sessionId={sessionId} />
          </Shown>
        )}
        {!isSplit && (
          <Shown id="searchFiles">
            <SearchButton />
          </Shown>
        )}
        {!isSplit && (
          <Shown id="sourceControl">
            <IconButton title="Source Control" aria-haspopup="dialog" onClick={openSourceControl}>
              <GitBranch size={16} />
            </IconButton>
          </Shown>
        )}
        <Shown id="reviewDiff">
          <ReviewButton isCompact={isSplit} />
        </Shown>
        {!isSplit && (
          <Shown id="loop">
            <PageButton pageId={LOOP_TAB_ID} title="Loop Dashboard">
              <Repeat size={16} />
            </PageButton>
          </Shown>
        )}
        {!isSplit && (
          <Shown id="systemMonitor">
            <PageButton pageId={MONITOR_TAB_ID}>
              <Monitor size={16} />
            </PageButton>
          </Shown>
        )}
        {!isSplit && <SettingsButton />}
      </div>
    </header>
  )
}

/**
 * With no workspace in view the button stays in its place but is disabled, so the row doesn't
 * shift. The check in the click handler also narrows the type for `openReview`.
 */
function ReviewButton({ isCompact }: { isCompact: boolean }) {
  const workspace = useWindow(model => findWorkspace(model.workspaces, viewedWorkspaceId(model)))
  return (
    <IconButton
      size={isCompact ? 'tiny' : 'medium'}
      title="Review Diff"
      aria-haspopup="dialog"
      disabled={!workspace}
      onClick={() => workspace && openReview(workspace)}
    >
      <FileDiff size={isCompact ? 14 : 16} />
    </IconButton>
  )
}

/**
 * Hands the setting on as `hidden` instead of using `Shown`, so `HeaderChecklists` stays mounted
 * even when its button is turned off.
 */
function Checklists({ isCompact }: { isCompact: boolean }) {
  const isShown = useWindow(model => headerButtonShown(model.settings, 'checklists'))
  return <HeaderChecklists hidden={!isShown} compact={isCompact} onShowSession={id => showSessions([id])} />
}

/** What the person didn't hide. */
function Shown({ id, children }: { id: HeaderButtonId; children: ReactNode }) {
  // When the setting is off the children are never mounted, so their hooks don't run either.
  return useWindow(model => headerButtonShown(model.settings, id)) && children
}

/**
 * Stands in for the closed sidebar, and so brings the inbox button along. The spacer comes first,
 * and only where its width is above 0.
 */
function OpenSidebar({ isCompact }: { isCompact: boolean }) {
  // Used for the tooltip alone: the accessible name is given separately and stays the plain "Open
  // Sidebar".
  const hint = useShortcutHint()
  return (
    <>
      {MAIN_HEADER_LIGHTS_SPACER > 0 && <span style={{ width: MAIN_HEADER_LIGHTS_SPACER, flex: 'none' }} />}
      <IconButton
        size={isCompact ? 'tiny' : 'medium'}
        title={hint('Open Sidebar', 'toggleSidebar', false)}
        aria-label="Open Sidebar"
        onClick={() => changeModel({ isSidebarOpen: true })}
      >
        <PanelLeftOpen size={isCompact ? 14 : 16} />
      </IconButton>
      <InboxButton compact={isCompact} onShowSession={id => showSessions([id])} />
      <span className={styles.apart} />
    </>
  )
}

/**
 * Opens the search through an arrow function, so that the click event doesn't arrive as the
 * argument, where the key actions pass "files" or "content".
 */
function SearchButton() {
  const hint = useShortcutHint()
  // Selects a boolean instead of the id, as the button only needs to know whether there is a
  // workspace to search.
  const hasWorkspace = useWindow(model => viewedWorkspaceId(model) !== null)
  return (
    <IconButton
      title={hint('Search Files', 'fileSearch', false)}
      aria-label="Search Files"
      aria-haspopup="dialog"
      disabled={!hasWorkspace}
      onClick={() => openFileSearch()}
    >
      <Search size={16} />
    </IconButton>
  )
}

/**
 * The title given here changes only the tooltip. The tab itself gets the title from `APP_PAGES`.
 */
interface PageButtonProps {
  pageId: string
  /** Where the tab's own title says too little. */
  title?: string
  /**
   * The icon. The button has no other content, so its title has to say what it opens.
   */
  children: ReactNode
}

/** Opens a page, and goes back from it. */
function PageButton({ pageId, title, children }: PageButtonProps) {
  // Read from the model and not kept here, so the pressed look is also right when the page was
  // opened or left in another way.
  const isInFront = useWindow(model => model.activePageId === pageId)
  // The id must be a key of `APP_PAGES`: for any other, reading the title would throw during
  // rendering.
  const page = APP_PAGES[pageId]!
  return (
    <IconButton
      title={title ?? page.title}
      aria-pressed={isInFront}
      onClick={() => togglePageTab(pageId, page.title)}
    >
      {children}
    </IconButton>
  )
}

/**
 * Used both as text and as title, so that it can still be read in full when the line is truncated.
 */
const HINT = 'Select a workspace to get started'

/**
 * Shows where the active session stands, or a hint while no workspace is active. All the hooks
 * come before that early return, since their number must be the same on every render.
 */
function ViewedPath() {
  // The whole list is needed, not just the active workspace: a worktree without a folder takes its
  // parent's, and the parent is looked up here.
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const workspace = findWorkspace(
    workspaces,
    useWindow(model => model.activeWorkspaceId),
  )
  const sessionId = useWindow(model => model.activeSessionId)
  const fontSize = useWindow(model => model.settings.fontSize)
  // The path is a heading only for a session that no page covers. With a page in front it becomes
  // plain text.
  const isPageInFront = useWindow(model => model.activePageId !== null)
  if (!workspace) {
    return (
      <div className={styles.path}>
        <span className={`truncate ${styles.hint}`} title={HINT}>
          {HINT}
        </span>
      </div>
    )
  }
  // Searched only within the active workspace. If the id is null or not found there, the path ends
  // with the workspace, and neither the heading nor the AI mark appears.
  const session = workspace.sessions.find(session => session.id === sessionId)
  const segments = buildSessionBreadcrumb(session, workspace, workspaces, folders)
  return (
    <>
      <div className={styles.path}>
        <SessionBreadcrumb segments={segments} fontSize={fontSize} isHeading={session && !isPageInFront} />
      </div>
      <Shown id="aiBadge">
        <AiMark session={session} />
      </Shown>
    </>
  )
}
