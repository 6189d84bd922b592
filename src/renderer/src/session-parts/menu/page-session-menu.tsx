/*
 * Lets a page open a session's menu without rendering one. A request with a session id and a point
 * travels as a window event to the host, which keeps it in state and draws the menu there, and the
 * rename box at the same point if that is chosen. The host has to be mounted before a request is
 * sent, since an event without a listener is lost. It also supplies the copy function for the menu
 * and shows the resulting notice.
 */
import { useEffect, useMemo, useState } from 'react'
import { createPortal } from 'react-dom'
import { findSession } from '../../../../shared/records/lists'
import { renameSessionById } from '../../model/edits/sessions'
import { handleEndFromPage } from '../../model/ending/end-sessions'
import { useWindow } from '../../model/model'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { CopyNotice, useCopyWithNotice } from '../../ui/notices/list-notices'
import { useListedSessions } from '../listing'
import { NoticesContext } from '../notices'
import styles from './page-session-menu.module.css'
import { RenameBox } from './rename-box'
import { SessionContextMenu } from './session-menu'

const OPEN_EVENT = 'orvane:page-session-menu'

interface PageSessionMenuRequest extends MenuPoint {
  sessionId: string
}

/** Opens a session's menu from a page that shows sessions otherwise than in rows. */
export function requestPageSessionMenu(request: PageSessionMenuRequest): void {
  window.dispatchEvent(new CustomEvent(OPEN_EVENT, { detail: request }))
}

interface PageSessionMenuHostProps {
  /** Shows a session's row among those of its workspace. */
  onGoToFolder(sessionId: string): void
}

/** Shows that menu. The window has one of these, for all pages. */
export function PageSessionMenuHost({ onGoToFolder }: PageSessionMenuHostProps) {
  const [menu, setMenu] = useState<PageSessionMenuRequest | null>(null)
  // Kept apart from the menu so that the rename box can stay after the menu has closed.
  const [renaming, setRenaming] = useState<PageSessionMenuRequest | null>(null)
  const { notice, copy } = useCopyWithNotice()
  // Memoized so that readers of the context aren't rendered again each time the menu state
  // changes.
  const notices = useMemo(() => ({ copy, show: () => {} }), [copy])
  useEffect(() => {
    const open = (event: Event) => {
      // A new menu takes the place of a rename box that is still open, even one for another
      // session.
      setRenaming(null)
      setMenu((event as CustomEvent<PageSessionMenuRequest>).detail)
    }
    window.addEventListener(OPEN_EVENT, open)
    return () => window.removeEventListener(OPEN_EVENT, open)
  }, [])
  return (
    <NoticesContext value={notices}>
      {menu && (
        <PageSessionMenu
          request={menu}
          onRename={() => setRenaming(menu)}
          onGoToFolder={onGoToFolder}
          // Another one may be open already.
          onClose={() => setMenu(open => (open === menu ? null : open))}
        />
      )}
      {renaming && <Renaming request={renaming} onClose={() => setRenaming(null)} />}
      {notice &&
        createPortal(
          <div className={styles.notice}>
            <CopyNotice notice={notice} />
          </div>,
          document.body,
        )}
    </NoticesContext>
  )
}

interface PageSessionMenuProps extends PageSessionMenuHostProps {
  request: PageSessionMenuRequest
  onRename(): void
  onClose(): void
}

function PageSessionMenu({ request, onRename, onGoToFolder, onClose }: PageSessionMenuProps) {
  // Looked up in the model on each render rather than carried in the request, so the menu shows
  // the current name and pin.
  const entry = findSession(
    useWindow(model => model.workspaces),
    request.sessionId,
  )
  // Without a row there is nothing to go to, and the undefined callback below makes the menu leave
  // that item out.
  const hasRow = useListedSessions().some(({ session }) => session.id === request.sessionId)
  // The session may be gone while its menu is open. This return has to stay below both hooks,
  // which must run in every render.
  if (!entry) return null
  const { id } = entry.session
  return (
    <SessionContextMenu
      at={request}
      entry={entry}
      showShortcuts={false}
      onGoToFolder={hasRow ? () => onGoToFolder(id) : undefined}
      onRename={onRename}
      onDelete={() => void handleEndFromPage(entry.workspace.id, id)}
      onClose={onClose}
    />
  )
}

function Renaming({ request, onClose }: { request: PageSessionMenuRequest; onClose(): void }) {
  const { sessionId } = request
  const name = useWindow(({ workspaces }) => findSession(workspaces, sessionId)?.session.name)
  // Compared with undefined, not by truthiness: a session with an empty name can still be renamed,
  // and only a missing one draws nothing.
  if (name === undefined) return null
  return (
    <RenameBox
      key={sessionId}
      at={request}
      name={name}
      onSave={next => renameSessionById(sessionId, next)}
      onClose={onClose}
    />
  )
}
