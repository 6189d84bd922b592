import { resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { followFolder, isThere, pathsBelow } from './moved-paths'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'

/**
 * Lets stored paths follow a home folder that has another path now, as on a new computer. Copying takes time: until all of them
 * are at their new places, the former home is remembered.
 */
export async function followHome(store: RecordStore, homeFolder: string): Promise<void> {
  try {
    const home = resolve(homeFolder)
    const known = store.get('homeFolders') ?? earlierHome(store)
    const former = known.filter(folder => folder !== home)
    for (const folder of former) {
      if ((await isThere(folder)) === false) await followFolder(store, folder, home)
    }
    const homes = [home, ...former.filter(folder => pathsBelow(folder, store).length > 0)]
    if (!isDeepStrictEqual(homes, store.get('homeFolders'))) store.set('homeFolders', homes)
  } catch (error) {
    console.error('[Home Workspace] The stored paths could not follow the home folder:', error)
  }
}

/** Of records that don't name it yet. */
function earlierHome(store: RecordStore): string[] {
  const entry = storedWorkspaces(store).find(({ isHome }) => isHome)
  return entry && !storedSettings(store).homeWorkspacePath?.trim() ? [entry.path] : []
}
