import { type CSSProperties, useEffect, useMemo, useRef } from 'react'
import { NextStepCard } from '../first-run/getting-started-card'
import { useWorkspaceBranches } from '../model/branches'
import { changeModel, useWindow } from '../model/model'
import { useTemplates } from '../model/templates'
import { NoticesContext } from '../session-parts/notices'
import { useSettingsOpening } from '../settings/open-settings'
import { CopyNotice, DropNotice, useCopyWithNotice, useDropNotice } from '../ui/notices/list-notices'
import { AllSessionsView } from './all-sessions/all-sessions-view'
import { edgeDrag } from './edge-drag'
import { FoldersView } from './folders-view'
import { keepKeyboard, leaveKeyboard } from './keep-keyboard'
import { useOneStop } from './one-stop'
import { PhoneBadge } from './phone-badge'
import { renameInPlace } from './reveal-session'
import { SidebarSearch } from './search/search'
import styles from './sidebar.module.css'
import { SidebarDialogs } from './sidebar-dialogs'
import { SidebarHeader } from './sidebar-header'
import { SidebarMenus } from './sidebar-menus'
import { changeSidebar, forgetSidebarState, useSidebar } from './sidebar-state'
import { useStoredView } from './sidebar-view'

const MIN_WIDTH = 50
const MAX_WIDTH = 480

interface SidebarProps {
  /** Shows one session, or several side by side. */
  onShowSessions(sessionIds: readonly string[]): void
  /** Hundreds of rows take their time, and at a start the terminal on screen doesn't wait for them. */
  showsRows: boolean
}

/** The column on the left: every workspace and session, found in several ways. Its rows read the model themselves. */
export function Sidebar({ onShowSessions, showsRows }: SidebarProps) {
  const width = useWindow(model => model.sidebarWidth)
  const fontSize = useWindow(model => model.settings.fontSize)
  const isInAll = useStoredView(view => view.mode === 'all')
  const query = useSidebar(state => state.query)
  const menu = useSidebar(state => state.menu)
  const dialog = useSidebar(state => state.dialog)
  const templates = useTemplates(useSettingsOpening() !== null)
  const { notice: copied, copy } = useCopyWithNotice()
  const { text: dropText, show } = useDropNotice()
  const notices = useMemo(() => ({ copy, show }), [copy, show])
  usePhoneNotices(show)
  useWorkspaceBranches()
  useRenameRequests()
  useEndOfDrags()
  const sidebar = useRef<HTMLElement>(null)
  useOneStop(sidebar)
  useEffect(() => forgetSidebarState, [])

  return (
    <NoticesContext value={notices}>
      <aside
        ref={sidebar}
        className={styles.sidebar}
        style={{ width, '--row-height': `max(28px, ${fontSize * 2}px)` } as CSSProperties}
        aria-label={isInAll ? 'All sessions' : 'Workspaces'}
        onMouseDown={keepKeyboard}
        // The press that began it put the keyboard into the row.
        onDragStart={leaveKeyboard}
        onContextMenu={event => event.target instanceof HTMLInputElement || event.preventDefault()}
      >
        <SidebarHeader onShowSessions={onShowSessions} />
        {query !== null && <SidebarSearch query={query} />}
        {!showsRows && <div className={styles.list} aria-busy />}
        {showsRows &&
          !query?.trim() &&
          (isInAll ? <AllSessionsView onShowSessions={onShowSessions} /> : <FoldersView />)}
        <NextStepCard />
        <PhoneBadge />
        <CopyNotice notice={copied} />
        <DropNotice text={dropText} />
        <div
          className={styles.rightEdge}
          {...edgeDrag({
            onMove: ({ clientX }) =>
              clientX >= MIN_WIDTH && clientX <= MAX_WIDTH && changeModel({ sidebarWidth: clientX }),
          })}
        />
      </aside>
      {menu && <SidebarMenus menu={menu} templates={templates} />}
      {dialog && <SidebarDialogs dialog={dialog} templates={templates} />}
    </NoticesContext>
  )
}

/** For the shortcut and the header. */
function useRenameRequests(): void {
  useEffect(() => {
    const rename = (event: Event) => {
      renameInPlace((event as CustomEvent<{ sessionId: string }>).detail.sessionId)
    }
    window.addEventListener('rename-session-request', rename)
    return () => window.removeEventListener('rename-session-request', rename)
  }, [])
}

/** A row that is gone before it was dropped hears of no end. As long as something is dragged, the pointer sends nothing. */
function useEndOfDrags(): void {
  useEffect(() => {
    const end = () => {
      const { draggingId, draggingFolderId } = useSidebar.getState()
      if (draggingId ?? draggingFolderId) changeSidebar({ draggingId: null, draggingFolderId: null })
    }
    const signs = ['dragend', 'drop', 'pointermove'] as const
    for (const sign of signs) window.addEventListener(sign, end)
    return () => {
      for (const sign of signs) window.removeEventListener(sign, end)
    }
  }, [])
}

/** Tells of sessions that ended without anybody at this window. */
function usePhoneNotices(show: (text: string) => void): void {
  useEffect(
    () => window.api.onPhoneEndedSession(({ by, name }) => show(`Ended from phone (${by}): ${name}`)),
    [show],
  )
}
