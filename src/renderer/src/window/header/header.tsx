import { PanelLeftOpen } from 'lucide-react'
import { findWorkspace } from '../../../../shared/records/lists'
import { sortedWorkspaces } from '../../model/display-order'
import { changeModel, useWindow } from '../../model/model'
import { useShortcutHint } from '../../shortcuts/active-shortcuts'
import { IconButton } from '../../ui/button'
import { CLOSED_HEADER_MIN_WIDTH, MAIN_HEADER_LIGHTS_SPACER } from '../../ui/window-controls'
import { Slot } from '../slots'
import { buildSessionBreadcrumb } from './breadcrumb'
import styles from './header.module.css'
import { SessionBreadcrumb } from './session-breadcrumb'

export function Header() {
  const isSidebarOpen = useWindow(model => model.isSidebarOpen)
  const hint = useShortcutHint()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: as on any title bar, a press leaves the keyboard alone
    <header className={styles.header} onMouseDown={event => event.preventDefault()}>
      <div className={styles.start} style={{ minWidth: isSidebarOpen ? 0 : CLOSED_HEADER_MIN_WIDTH }}>
        {!isSidebarOpen && (
          <>
            {MAIN_HEADER_LIGHTS_SPACER > 0 && (
              <span style={{ width: MAIN_HEADER_LIGHTS_SPACER, flex: 'none' }} />
            )}
            <IconButton
              title={hint('Open Sidebar', 'toggleSidebar', false)}
              aria-label="Open Sidebar"
              onClick={() => changeModel({ isSidebarOpen: true })}
            >
              <PanelLeftOpen size={16} />
            </IconButton>
          </>
        )}
        <ViewedPath />
      </div>
      <div className={styles.actions}>
        <Slot name="headerActions" />
      </div>
    </header>
  )
}

const HINT = 'Select a workspace to get started'

function ViewedPath() {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const workspace = findWorkspace(
    workspaces,
    useWindow(model => model.activeWorkspaceId),
  )
  const sessionId = useWindow(model => model.activeSessionId)
  const fontSize = useWindow(model => model.settings.fontSize)
  if (!workspace) {
    return (
      <span className={`truncate ${styles.hint}`} title={HINT}>
        {HINT}
      </span>
    )
  }
  const session = workspace.sessions.find(session => session.id === sessionId)
  const segments = buildSessionBreadcrumb(session, workspace, workspaces, folders)
  return <SessionBreadcrumb segments={segments} fontSize={fontSize} />
}
