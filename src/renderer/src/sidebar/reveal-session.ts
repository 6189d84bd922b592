import { threadSessionIds } from '../../../shared/organisation/relations'
import { sessionTreeFor } from '../../../shared/organisation/session-tree'
import { findSession } from '../../../shared/records/lists'
import { changeModel, readModel } from '../model/model'
import { readSessionRelations } from '../model/pushed/session-relations'
import { readSessionFolders, sessionFolderActions } from '../model/session-folders'
import { changeSidebar, closeSearch, editName, useSidebar } from './sidebar-state'
import { changeView, chooseView, useStoredView } from './sidebar-view'
import { openUp } from './workspaces/folded'

const LOOK_FRAMES = 30
const MARK_MS = 1600

let timer: ReturnType<typeof setTimeout>

/** Shows a session in the Folders view, in its workspace, and marks its row for a moment. Opens the sidebar for it. */
export function requestGoToFolder(sessionId: string): void {
  const entry = findSession(readModel().workspaces, sessionId)
  if (!entry) return
  openUp(entry.workspace)
  closeSearch()
  chooseView('folders')
  changeModel({ isSidebarOpen: true })
  clearTimeout(timer)
  changeSidebar({ revealedId: sessionId })
  lookForRow(sessionId, LOOK_FRAMES)
}

/** Edits a session's name in its row, which may have to be unfolded first. */
export function renameInPlace(sessionId: string): void {
  const entry = findSession(readModel().workspaces, sessionId)
  if (!entry) return
  closeSearch()
  const { mode, foldedBranches, noFolderExpanded, threadsOpen } = useStoredView.getState()
  if (mode === 'folders') openUp(entry.workspace)
  else {
    const folder = readSessionFolders().find(({ id }) => id === entry.session.sessionFolderId)
    const relations = readSessionRelations()
    const above = sessionTreeFor(relations, sessionId, readModel().workspaces).ancestors
    const open = new Set(above.map(({ session }) => session.id))
    if (folder) void sessionFolderActions.setExpanded([folder.id], true)
    changeView({
      threadsOpen: threadsOpen && threadSessionIds(relations).has(sessionId),
      noFolderExpanded: noFolderExpanded || !folder,
      foldedBranches: new Set([...foldedBranches].filter(id => !open.has(id))),
    })
  }
  editName(sessionId)
}

/**
 * The row that has the field for a session's name is gone: an agent may have filed the session elsewhere. The name goes on
 * being written in the row that stands there now.
 */
export function keepRenaming(sessionId: string, rowId: string): void {
  const { renamingId, renamingRow, renamingText } = useSidebar.getState()
  if (renamingId !== sessionId || (renamingRow ?? rowId) !== rowId) return
  changeSidebar({ renamingRow: null })
  requestAnimationFrame(() => {
    const field = `aside [data-session-item="${CSS.escape(sessionId)}"] input:not([type="checkbox"])`
    if (useSidebar.getState().renamingId !== sessionId || document.querySelector(field)) return
    if (findSession(readModel().workspaces, sessionId)) {
      renameInPlace(sessionId)
      changeSidebar({ renamingText })
    } else editName(null)
  })
}

/** The rows are drawn first, and their folders may still be opening. */
function lookForRow(sessionId: string, frames: number): void {
  requestAnimationFrame(() => {
    if (useSidebar.getState().revealedId !== sessionId) return
    const row = document.querySelector(`aside [data-session-item="${CSS.escape(sessionId)}"]`)
    if (!row && frames > 1) return lookForRow(sessionId, frames - 1)
    row?.scrollIntoView({ block: 'nearest' })
    const forget = () => changeSidebar(state => (state.revealedId === sessionId ? { revealedId: null } : {}))
    if (row) timer = setTimeout(forget, MARK_MS)
    else forget()
  })
}
