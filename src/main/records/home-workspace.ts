import { hostname, userInfo } from 'node:os'
import { isFolder, isFolderInTime } from '../disk/paths'
import { folderFromSettings } from './folder-from-settings'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'

/** Makes or moves the home workspace as the settings want it. One that is hidden stays, with all that runs there. */
export async function ensureHomeWorkspace(store: RecordStore, homeFolder: string): Promise<void> {
  try {
    const { homeWorkspacePath: setting, showHomeWorkspace = true } = storedSettings(store)
    const path = await homeWorkspacePath(setting, homeFolder)
    const workspaces = storedWorkspaces(store)
    const home = workspaces.find(workspace => workspace.isHome)
    if (path && !home && showHomeWorkspace) {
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
