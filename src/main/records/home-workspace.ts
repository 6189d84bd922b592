import { hostname, userInfo } from 'node:os'
import type { Workspace } from '../../shared/records/workspaces'
import { isFolder, isFolderInTime } from '../disk/paths'
import { folderFromSettings } from './folder-from-settings'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'

/** Makes, moves or removes the home workspace as the settings want it. */
export async function ensureHomeWorkspace(
  store: RecordStore,
  homeFolder: string,
  forget: (workspace: Workspace) => void,
): Promise<void> {
  try {
    const path = await homeWorkspacePath(storedSettings(store).homeWorkspacePath, homeFolder)
    const workspaces = storedWorkspaces(store)
    const home = workspaces.find(workspace => workspace.isHome)
    if (storedSettings(store).showHomeWorkspace === false) {
      if (home) {
        forget(home)
        store.set(
          'workspaces',
          storedWorkspaces(store).filter(workspace => !workspace.isHome),
        )
      }
    } else if (path && !home) {
      const made = newWorkspace({ name: `${userName()}@${hostname() || 'local'}`, path, isHome: true })
      store.set('workspaces', [made, ...workspaces])
    } else if (path && home && home.path !== path) {
      home.path = path
      for (const session of home.sessions) session.cwd = path
      store.set('workspaces', workspaces)
    }
  } catch (error) {
    console.error('[Home Workspace] could not be made ready:', error)
  }
}

/** Null where there is none, or where that can't be told now. */
async function homeWorkspacePath(setting: string | undefined, homeFolder: string): Promise<string | null> {
  const chosen = folderFromSettings(setting, homeFolder)
  if (chosen) {
    const isThere = await isFolderInTime(chosen)
    if (isThere !== false) return isThere && chosen
    console.warn(`[Home Workspace] ${chosen} is no folder; using the home folder`)
  }
  return isFolder(homeFolder) ? homeFolder : null
}

function userName(): string {
  try {
    return userInfo().username || 'user'
  } catch {
    // An account without an entry in the user database has no name.
    return 'user'
  }
}
