import { basename, dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { FolderPickerOptions } from '../../platform/dialogs'
import { findSession, findWorkspace, sessionFolder } from '../../shared/records/lists'
import type { Workspace } from '../../shared/records/workspaces'
import { isFolderInTime } from '../disk/paths'
import { followFolder } from './moved-paths'
import { type RecordStore, storedWorkspaces } from './store'
import { changeWorkspace } from './workspaces'

/**
 * Asks the person where a session's project is now, when its folder is surely gone. Answers the workspaces that have moved with
 * it.
 */
export async function findProject(
  store: RecordStore,
  sessionId: string,
  pickFolder: (options: FolderPickerOptions) => Promise<string | null>,
): Promise<Workspace[]> {
  const before = storedWorkspaces(store)
  const found = findSession(before, sessionId)
  if (!found || found.session.remote) return []
  const { id, path, name } = found.workspace
  const folder = (await isFolderInTime(path)) === false ? path : sessionFolder(found)
  if ((await isFolderInTime(folder)) !== false) return []
  const place = await pickFolder({ title: `Where is ${basename(folder)} now?`, startIn: dirname(folder) })
  if (!place) return []
  await followFolder(store, folder, place)
  // One that the person was never asked for is the folder's own.
  if (name === basename(folder))
    changeWorkspace(store, id, workspace => ({ ...workspace, name: basename(place) }))
  return storedWorkspaces(store).filter(
    workspace => !isDeepStrictEqual(workspace, findWorkspace(before, workspace.id)),
  )
}
