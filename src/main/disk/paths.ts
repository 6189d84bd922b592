import { realpathSync, statSync } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { inTime, isSilent } from './in-time'

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** As `isFolder`, without holding anything up; null when there is no answer. */
export function isFolderInTime(path: string): Promise<boolean | null> {
  return inTime(path, async () => {
    const found = await stat(path).catch(() => null)
    return found?.isDirectory() === true
  })
}

/** The path without symbolic links, also for a folder that is gone. Two paths of one folder give the same. */
export function realPath(path: string): string {
  const absolute = resolve(path)
  if (isSilent(absolute)) return absolute
  try {
    return realpathSync.native(absolute)
  } catch {
    const parent = dirname(absolute)
    return parent === absolute ? absolute : join(realPath(parent), basename(absolute))
  }
}

/** The real path of what lies at a path below a folder; null when a link leads out of it. Fails when there is nothing. */
export async function realPathInside(folder: string, path: string): Promise<string | null> {
  const [root, real] = await Promise.all([realpath(folder), realpath(join(folder, path))])
  return real.startsWith(`${root}${sep}`) ? real : null
}
