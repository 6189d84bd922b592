import { randomUUID } from 'node:crypto'
import { basename, isAbsolute, resolve } from 'node:path'
import type { Workspace } from '../../shared/records/workspaces'
import { isFolderInTime } from '../disk/paths'
import { Refusal } from '../refusal'

/** The path of a folder that can be opened. */
export async function openableFolder(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Refusal('bad_request', 'path must be absolute.')
  if (!(await isFolderInTime(path))) {
    throw new Refusal('folder_not_found', `Folder does not exist: ${path}`)
  }
  return resolve(path)
}

/** A workspace without sessions, not stored yet. */
export function workspaceIn(folder: string): Workspace {
  const name = basename(folder) || folder
  return { id: randomUUID(), name, path: folder, sessions: [], createdAt: Date.now() }
}
