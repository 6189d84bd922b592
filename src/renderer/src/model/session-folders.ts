import { createStore } from 'zustand/vanilla'
import type { SessionFolder } from '../../../shared/organisation/session-folders'
import { renamed } from '../../../shared/records/changes'
import { withRecord } from '../../../shared/records/lists'
import { inGivenOrder } from '../../../shared/records/order'
import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { trimName } from '../../../shared/text/clean-line'
import { showToast } from '../ui/notices/toast'
import { refreshWorkspacesFromStore } from './edits/workspaces'
import { changeModel } from './model'
import { pushedStore } from './pushed/pushed-store'

/** The folders in which the list of all sessions groups them, in their order. Each session names its own. */
const store = createStore<readonly SessionFolder[]>(() => [])

const publish = (folders: readonly SessionFolder[]) => store.setState(folders, true)

const { useValue } = pushedStore(store, () => {
  const release = window.api.onSessionFolders(publish)
  window.api
    .getSessionFolders()
    .then(publish)
    .catch(error => console.warn('[sidebar] the session folders are not there:', error))
  return release
})

export const useSessionFolders = (): readonly SessionFolder[] => useValue(folders => folders)

/** As they were last drawn, for what happens in between. */
export const readSessionFolders = store.getState

/** Shows a change at once and sends it then. What can't be stored is told, and the window shows again what is. */
async function send<Answer>(request: () => Promise<Answer>): Promise<Answer | null> {
  try {
    return await request()
  } catch (error) {
    console.error('[sidebar] a change of the session folders was not stored:', error)
    showToast({ tone: 'failed', text: 'The session folders could not be changed.' })
    await Promise.all([window.api.getSessionFolders().then(publish), refreshWorkspacesFromStore()]).catch(
      error => console.error('[sidebar] the session folders could not be read again:', error),
    )
    return null
  }
}

export const sessionFolderActions = {
  async create(name: string): Promise<void> {
    const folder = await send(() => window.api.createSessionFolder(name))
    const folders = store.getState()
    // A push may have brought it already.
    if (folder && folders.every(({ id }) => id !== folder.id)) publish([...folders, folder])
  },

  async rename(folderId: string, name: string): Promise<void> {
    const typed = trimName(name)
    if (!typed) return
    publish(withRecord(store.getState(), folderId, folder => renamed(folder, typed)))
    await send(() => window.api.renameSessionFolder(folderId, typed))
  },

  /** Its sessions stay, in no folder. */
  async remove(folderId: string): Promise<void> {
    publish(store.getState().filter(({ id }) => id !== folderId))
    fileSessions(current => (current === folderId ? undefined : current))
    await send(() => window.api.removeSessionFolder(folderId))
  },

  async setExpanded(folderIds: readonly string[], isExpanded: boolean): Promise<void> {
    if (folderIds.length === 0) return
    publish(
      store.getState().map(folder => (folderIds.includes(folder.id) ? { ...folder, isExpanded } : folder)),
    )
    await send(() => window.api.setSessionFoldersExpanded([...folderIds], isExpanded))
  },

  async toggleExpanded(folderId: string): Promise<void> {
    const folder = store.getState().find(({ id }) => id === folderId)
    if (folder) await sessionFolderActions.setExpanded([folderId], !folder.isExpanded)
  },

  /** Null takes it out of its folder. Answers whether the session is there now. */
  async moveSession(sessionId: string, folderId: string | null): Promise<boolean> {
    fileSessions((current, id) => (id === sessionId ? (folderId ?? undefined) : current))
    return (await send(() => window.api.moveSessionToSessionFolder(sessionId, folderId))) ?? false
  },

  /** Folders that aren't named come after those that are. */
  async reorder(folderIds: readonly string[]): Promise<void> {
    publish(inGivenOrder(store.getState(), folderIds))
    await send(() => window.api.reorderSessionFolders([...folderIds]))
  },
}

type Filing = (folderId: string | undefined, sessionId: string) => string | undefined

const fileSessions = (change: Filing) =>
  changeModel(({ workspaces }) => ({ workspaces: withSessionFolders(workspaces, change) }))

/** Records that don't change stay the same ones, so that only the rows of the others are drawn again. */
export function withSessionFolders(workspaces: readonly Workspace[], change: Filing): readonly Workspace[] {
  const file = (session: TerminalSession): TerminalSession => {
    const { sessionFolderId: before, ...others } = session
    const after = change(before, session.id)
    if (after === before) return session
    return after === undefined ? others : { ...others, sessionFolderId: after }
  }
  return workspaces.map(workspace => {
    const sessions = workspace.sessions.map(file)
    return sessions.every((session, index) => session === workspace.sessions[index])
      ? workspace
      : { ...workspace, sessions }
  })
}
