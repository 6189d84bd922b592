import { stat } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { inTime } from '../disk/in-time'

/** A path as a person or a program writes it, from the folder it was written in. */
export function resolvePath(path: string, home: string, baseFolder = '.'): string {
  if (path === '~') return home
  return path.startsWith('~/') ? join(home, path.slice(2)) : resolve(baseFolder, path)
}

/** Fails when there is no answer, as from a network disk that is gone. */
export async function exists(path: string): Promise<boolean> {
  const found = await inTime(path, () =>
    stat(path).then(
      () => true,
      () => false,
    ),
  )
  if (found === null) throw new Error(`${path} does not answer. Its disk may be gone.`)
  return found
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
