import { dirname, isAbsolute, join, resolve } from 'node:path'
import { exists, findRealPath } from '../disk/paths'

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

/** The folder, and those above it up to the top of its checkout. Only itself where it lies in none. */
export async function foldersToTop(folder: string): Promise<string[]> {
  const folders: string[] = []
  for (let at = folder; ; at = dirname(at)) {
    folders.push(at)
    if (await exists(join(at, '.git'))) return folders
    if (at === dirname(at)) return [folder]
  }
}

/** What an editor is to show beside a file: the session's folder, or the whole of another checkout that the file lies in. */
export async function projectOf(file: string, sessionFolder: string): Promise<string> {
  const topOf = async (folder: string) => (await foldersToTop((await findRealPath(folder)) ?? folder)).at(-1)!
  const top = await topOf(dirname(file))
  const isOther = top !== (await topOf(sessionFolder)) && (await exists(join(top, '.git')))
  return isOther ? top : sessionFolder
}
