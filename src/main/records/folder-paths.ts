import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/**
 * A folder that was typed into the settings, or null for a blank one. "~" is the home folder, and a relative
 * path starts there: the folder that the application happens to run in means nothing to anyone.
 */
export function folderFromSettings(text: string | undefined, homeFolder: string): string | null {
  if (!text?.trim()) return null
  return resolve(homeFolder, text.trim().replace(/^~(?=\/|$)/, '.'))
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
