import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { findSession, sessionFolder } from '../../../../shared/records/lists'
import {
  handleClearSession,
  handleSetSessionLabels,
  handleToggleSessionPin,
  renameSessionById,
} from '../../model/edits/sessions'
import { handleEndFromPage } from '../../model/ending/end-sessions'
import { useWindow } from '../../model/model'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { CopyNotice, useCopyWithNotice } from '../../ui/notices/list-notices'
import { requestEditSessionLabels } from '../labels/labels-host'
import { useListedSessions } from '../listing'
import { copyForAgent } from './copy-for-agent'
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
  const [renaming, setRenaming] = useState<PageSessionMenuRequest | null>(null)
  const { notice, copy } = useCopyWithNotice()
  useEffect(() => {
    const open = (event: Event) => {
      setRenaming(null)
      setMenu((event as CustomEvent<PageSessionMenuRequest>).detail)
    }
    window.addEventListener(OPEN_EVENT, open)
    return () => window.removeEventListener(OPEN_EVENT, open)
  }, [])
  return (
    <>
      {menu && (
        <PageSessionMenu
          request={menu}
          onCopy={copy}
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
    </>
  )
}

interface PageSessionMenuProps extends PageSessionMenuHostProps {
  request: PageSessionMenuRequest
  onCopy(text: string, label: string): void
  onRename(): void
  onClose(): void
}

function PageSessionMenu({ request, onCopy, onRename, onGoToFolder, onClose }: PageSessionMenuProps) {
  const entry = findSession(
    useWindow(model => model.workspaces),
    request.sessionId,
  )
  const hasRow = useListedSessions().some(({ session }) => session.id === request.sessionId)
  if (!entry) return null
  const { session, workspace } = entry
  const { id } = session
  return (
    <SessionContextMenu
      at={request}
      session={session}
      path={sessionFolder(entry)}
      showShortcuts={false}
      onClear={() => handleClearSession(id)}
      onGoToFolder={hasRow ? () => onGoToFolder(id) : undefined}
      onCopy={onCopy}
      onCopyForAgent={() => void copyForAgent(session, onCopy)}
      onSetRole={role => void handleSetSessionLabels(id, { role })}
      onEditLabels={() => requestEditSessionLabels(id)}
      onTogglePin={() => void handleToggleSessionPin(workspace.id, id)}
      onRename={onRename}
      onDelete={() => void handleEndFromPage(workspace.id, id)}
      onClose={onClose}
    />
  )
}

function Renaming({ request, onClose }: { request: PageSessionMenuRequest; onClose(): void }) {
  const { sessionId } = request
  const name = useWindow(({ workspaces }) => findSession(workspaces, sessionId)?.session.name)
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
