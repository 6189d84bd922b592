import { randomUUID } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { basename, isAbsolute, resolve } from 'node:path'
import type { Workspace } from '../../../shared/records/workspaces'
import { ControlApiError } from '../control-api-error'

/** The path of a folder that can be opened. */
export async function openableFolder(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new ControlApiError(400, 'bad_request', 'path must be absolute.')
  const found = await stat(path).catch(() => null)
  if (!found?.isDirectory()) {
    throw new ControlApiError(404, 'folder_not_found', `Folder does not exist: ${path}`)
  }
  return resolve(path)
}

/** A workspace without sessions, not stored yet. */
export function workspaceIn(folder: string): Workspace {
  const name = basename(folder) || folder
  return { id: randomUUID(), name, path: folder, sessions: [], createdAt: Date.now() }
}

/** Tells which paths lead to one folder. Looking may take a moment, so paths are learned first. */
export class KnownFolders {
  private readonly folders = new Map<string, string>()

  knows(paths: readonly string[]): boolean {
    return paths.every(path => this.folders.has(path))
  }

  async learn(paths: readonly string[]): Promise<void> {
    const unknown = paths.filter(path => !this.folders.has(path))
    const found = await Promise.all(unknown.map(path => realpath(path).catch(() => resolve(path))))
    for (const [index, path] of unknown.entries()) this.folders.set(path, found[index]!)
  }

  areSame(a: string, b: string): boolean {
    return this.folders.get(a) === this.folders.get(b)
  }
}
