import { resolve } from 'node:path'
import { isFolderInTime } from '../disk/paths'

/**
 * A folder that was typed into the settings, or null for a blank one. "~" is the home folder, and a relative
 * path starts there: the folder that the application happens to run in means nothing to anyone.
 */
export function folderFromSettings(text: string | undefined, homeFolder: string): string | null {
  if (!text?.trim()) return null
  return resolve(homeFolder, text.trim().replace(/^~(?=\/|$)/, '.'))
}

export async function hasSettingsFolder(text: string, homeFolder: string): Promise<boolean | null> {
  const folder = folderFromSettings(text, homeFolder)
  return folder !== null && isFolderInTime(folder)
}
