import { existsSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'

/** A path as a person or a program writes it, from the folder it was written in. */
export function resolvePath(path: string, home: string, baseFolder = '.'): string {
  if (path === '~') return home
  return path.startsWith('~/') ? join(home, path.slice(2)) : resolve(baseFolder, path)
}

/**
 * The file that a program's output names; null when there is none. Some print a project's files with a "/" in
 * front, so what is not there as an absolute path may stand below the base folder.
 */
export function findPrintedFile(path: string, home: string, baseFolder: string): string | null {
  const places = [resolvePath(path, home, baseFolder)]
  if (isAbsolute(path)) places.push(join(baseFolder, path))
  return places.find(place => existsSync(place)) ?? null
}
