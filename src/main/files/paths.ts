import { isAbsolute, join, resolve } from 'node:path'
import { exists } from '../disk/paths'

/** A path as a person or a program writes it, from the folder it was written in. */
export function resolvePath(path: string, home: string, baseFolder = '.'): string {
  if (path === '~') return home
  return path.startsWith('~/') ? join(home, path.slice(2)) : resolve(baseFolder, path)
}

/**
 * The file that a program's output names; null when there is none. Some print a project's files with a "/" in
 * front, so what is not there as an absolute path may stand below the base folder.
 */
export async function findPrintedFile(
  path: string,
  home: string,
  baseFolder: string,
): Promise<string | null> {
  const place = resolvePath(path, home, baseFolder)
  if (await exists(place)) return place
  const below = join(baseFolder, path)
  return isAbsolute(path) && (await exists(below)) ? below : null
}
