/*
 * Binds the requests a window can make to functions that work on one record store, so the handlers
 * mostly just put in the dependencies and hand back the answer. The store, one `WorktreeChanges`
 * and the `forget` callback are shared between them: removing a workspace and syncing worktrees
 * get all three. Saving settings and templates does more than pass on: the first also applies what
 * was stored, the second checks its argument before it writes. Handlers are set up in a single
 * call, but each reads the store when its request arrives.
 */
import type { Caller, WindowRequests } from '../../bridge/types'
import type { AppSettings } from '../../shared/records/settings'
import type { Workspace } from '../../shared/records/workspaces'
import { addSession, type RemoteSessionHosts, type StartCommandReader } from './add-session'
import { hasSettingsFolder } from './folder-from-settings'
import { createPlayground } from './playgrounds'
import {
  clearOpenInChat,
  removeSession,
  renameSession,
  reorderSessions,
  type SessionRemoval,
  setSessionLabels,
  togglePinSession,
  updateSessionMemo,
} from './sessions'
import { saveSettings } from './settings'
import {
  createFolder,
  getFolders,
  removeFolder,
  renameFolder,
  reorderFolders,
  setFoldersExpanded,
  toggleFolderExpanded,
} from './sidebar-folders'
import { type RecordStore, storedSettings } from './store'
import {
  addWorkspace,
  listWorkspaces,
  moveWorkspaceToFolder,
  removeWorkspace,
  reorderWorkspaces,
  togglePinWorkspace,
} from './workspaces'
import { WorktreeChanges } from './worktree-changes'
import { worktreeLoss } from './worktree-loss'
import { lacksWorktrees, syncWorktreeWorkspaces } from './worktree-sync'
import type { ProgramReader } from './worktree-workers'
import { addWorktreeWorkspace, type Tell } from './worktrees'

export interface RecordRequestDeps {
  store: RecordStore
  homeFolder: string
  downloadsFolder: string
  /** Asks the person for a folder, in the window that the request came from; null when cancelled. */
  pickFolder(caller: Caller): Promise<string | null>
  /**
   * Serves two ways: `removeSession` gets it directly, while removing a whole workspace reaches it
   * through `forget`, once for each session.
   */
  sessionRemoval: SessionRemoval
  checklists: { forgetWorkspace(workspaceId: string): void }
  remoteHosts: RemoteSessionHosts
  startCommands: StartCommandReader
  applySessionStatusSetting(settings: AppSettings): void
  tell: Tell
  readPrograms: ProgramReader
}

/** Answers the windows' requests for workspaces, sessions, sidebar folders, settings and templates. */
export function registerRecordRequests(requests: WindowRequests, deps: RecordRequestDeps): void {
  const { store, homeFolder, sessionRemoval } = deps
  // One instance for all handlers, since adding, removing and syncing have to meet in the same
  // object; a new one for each request would know nothing of the others.
  const worktreeChanges = new WorktreeChanges()
  // Takes the whole workspace because the session ids come from it: three sessions mean three
  // `forgetSession` calls, then one `forgetWorkspace`. `forgetSession` expects its session to be
  // still stored, so this has to run before the workspace leaves the store.
  const forget = ({ id, sessions }: Workspace) => {
    for (const session of sessions) sessionRemoval.forgetSession(session.id)
    deps.checklists.forgetWorkspace(id)
  }

  requests.handle('getWorkspaces', () => listWorkspaces(store, homeFolder))
  // The only handler that uses its caller: the picker is handed over as a function, bound to the
  // window that asked, and answers null when the person cancels.
  requests.handle('addWorkspace', caller => addWorkspace(store, () => deps.pickFolder(caller)))
  requests.handle('getWorktreeLoss', (_, id) => worktreeLoss(store, id, deps.readPrograms))
  // Leaving out `deleteBranch` counts as true, so a window that wants to keep the branch has to
  // send false.
  requests.handle('removeWorkspace', (_, id, deleteBranch = true) =>
    removeWorkspace(store, worktreeChanges, forget, deps.tell, id, deleteBranch),
  )
  requests.handle('reorderWorkspaces', (_, ids) => reorderWorkspaces(store, ids))
  requests.handle('togglePinWorkspace', (_, id) => togglePinWorkspace(store, id))
  requests.handle('moveWorkspaceToFolder', (_, id, folderId) => moveWorkspaceToFolder(store, id, folderId))
  requests.handle('createPlayground', () => createPlayground(store, deps.downloadsFolder))
  requests.handle('syncWorktreeWorkspaces', () =>
    syncWorktreeWorkspaces(store, worktreeChanges, forget, deps.readPrograms),
  )
  requests.handle('lacksWorktrees', () => lacksWorktrees(store))
  requests.handle('addWorktreeWorkspace', (_, parentId, branchName) =>
    worktreeChanges.during(() => addWorktreeWorkspace(store, deps.tell, homeFolder, parentId, branchName)),
  )

  // Arguments arrive by position, so `_branch` has to keep its place: without it, `initialCommand`
  // would receive the branch and all later values would shift by one.
  requests.handle('addSession', (_, workspaceId, type, _branch, initialCommand, name, templateId, remote) =>
    addSession(store, deps.remoteHosts, deps.startCommands, {
      workspaceId,
      type,
      initialCommand,
      name,
      templateId,
      remote,
    }),
  )
  requests.handle('removeSession', (_, workspaceId, id) =>
    removeSession(store, sessionRemoval, workspaceId, id),
  )
  requests.handle('renameSession', (_, workspaceId, id, name) => renameSession(store, workspaceId, id, name))
  // With a `base`, the answer can be the list of merged pages instead of true, namely when the
  // merge differs from what the window sent.
  requests.handle('updateSessionMemo', (_, workspaceId, id, memo, morePages, base) =>
    updateSessionMemo(store, workspaceId, id, memo, morePages, base),
  )
  requests.handle('reorderSessions', (_, workspaceId, ids) => reorderSessions(store, workspaceId, ids))
  requests.handle('togglePinSession', (_, workspaceId, id) => togglePinSession(store, workspaceId, id))
  // Needs no workspace id, like `clearOpenInChat` below: the session is looked up across all
  // workspaces.
  requests.handle('setSessionLabels', (_, id, change) => setSessionLabels(store, id, change))
  requests.handle('clearOpenInChat', (_, id) => clearOpenInChat(store, id))

  requests.handle('getFolders', () => getFolders(store))
  requests.handle('createFolder', (_, name) => createFolder(store, name))
  requests.handle('renameFolder', (_, id, name) => renameFolder(store, id, name))
  requests.handle('removeFolder', (_, id) => removeFolder(store, id))
  requests.handle('toggleFolderExpanded', (_, id) => toggleFolderExpanded(store, id))
  requests.handle('setFoldersExpanded', (_, ids, expanded) => setFoldersExpanded(store, ids, expanded))
  requests.handle('reorderFolders', (_, ids) => reorderFolders(store, ids))

  requests.handle('hasSettingsFolder', (_, path) => hasSettingsFolder(path, homeFolder))
  requests.handle('getSettings', () => storedSettings(store))
  requests.handle('saveSettings', (_, settings) => {
    // Applies what `saveSettings` answers, not what the window sent, because some parts are kept
    // from the store. If the settings are refused, the error leaves here before anything is
    // applied.
    deps.applySessionStatusSetting(saveSettings(store, settings))
    return true
  })
  requests.handle('getTemplates', () => store.get('customTemplates') ?? [])
  requests.handle('saveTemplates', (_, templates) => {
    // A window whose templates never loaded must not wipe out the stored ones.
    if (!Array.isArray(templates)) throw new TypeError('There are no templates to save')
    // Replaces the whole list, so an empty array passes the check and removes all templates.
    store.set('customTemplates', templates)
    return true
  })
}
