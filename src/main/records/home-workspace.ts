import { hostname, userInfo } from 'node:os'
import type { Workspace } from '../../shared/records/workspaces'
import { isFolder } from '../disk/paths'
import { folderFromSettings } from './folder-from-settings'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'

/** Makes, moves or removes the home workspace as the settings want it; answers it, or null when there is none. */
export function ensureHomeWorkspace(
  store: RecordStore,
  homeFolder: string,
  forget: (workspace: Workspace) => void,
): Workspace | null {
  try {
    const settings = storedSettings(store)
    const workspaces = storedWorkspaces(store)
    const home = workspaces.find(workspace => workspace.isHome)
    if (settings.showHomeWorkspace === false) {
      if (home) {
        forget(home)
        store.set(
          'workspaces',
          storedWorkspaces(store).filter(workspace => !workspace.isHome),
        )
      }
      return null
    }

    const path = homeWorkspacePath(settings.homeWorkspacePath, homeFolder)
    if (!path) return null
    if (!home) {
      const made = newWorkspace({ name: `${userName()}@${hostname() || 'local'}`, path, isHome: true })
      store.set('workspaces', [made, ...workspaces])
      return made
    }
    if (home.path !== path) {
      home.path = path
      for (const session of home.sessions) session.cwd = path
      store.set('workspaces', workspaces)
    }
    return home
  } catch (error) {
    console.error('[Home Workspace] could not be made ready:', error)
    return null
  }
}

function homeWorkspacePath(setting: string | undefined, homeFolder: string): string | null {
  const chosen = folderFromSettings(setting, homeFolder)
  if (chosen && isFolder(chosen)) return chosen
  if (chosen) console.warn(`[Home Workspace] ${chosen} is no folder; using the home folder`)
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
