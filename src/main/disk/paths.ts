import { accessSync, constants, statSync } from 'node:fs'
import { access, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { inTime, silentWords } from './in-time'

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

/** A file that this account can run. */
export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** As `isProgram`, without holding anything up. Fails when there is no answer. */
export const isProgramInTime = (path: string): Promise<boolean> =>
  answered(path, async () => {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  })

/** Fails when there is no answer, as from a network disk that is gone. */
export const exists = (path: string): Promise<boolean> =>
  answered(path, async () => Boolean(await stat(path)))

/** Whether that is so. What can't be looked at isn't. */
async function answered(path: string, look: () => Promise<boolean>): Promise<boolean> {
  const found = await inTime(path, () => look().catch(() => false))
  if (found === null) throw new Error(silentWords(path))
  return found
}

/** The path without symbolic links, also for a folder that isn't there; null where nothing answers. */
export function findRealPath(path: string): Promise<string | null> {
  return inTime(path, () => followLinks(resolve(path)))
}

/** The same, or the path as it is. Two paths of one folder give the same. */
export async function realPath(path: string): Promise<string> {
  return (await findRealPath(path)) ?? resolve(path)
}

async function followLinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(await followLinks(parent), basename(path))
  }
}

/** The real path of what lies at a path below a folder; null when a link leads out of it. Fails when there is nothing. */
export async function realPathInside(folder: string, path: string): Promise<string | null> {
  const [root, real] = await Promise.all([realpath(folder), realpath(join(folder, path))])
  return real.startsWith(`${root}${sep}`) ? real : null
}
