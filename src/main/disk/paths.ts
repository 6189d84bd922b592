import { realpathSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { inTime } from './in-time'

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
  try {
    return realpathSync.native(absolute)
  } catch {
    const parent = dirname(absolute)
    return parent === absolute ? absolute : join(realPath(parent), basename(absolute))
  }
}
