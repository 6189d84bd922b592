import fs from 'node:fs'
import { statfs } from 'node:fs/promises'
import { sep } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { inTime, silentWords } from './in-time'

/*
 * Agents' files are looked at over and over, which is quickest at once. On a disk that has stopped answering, this process would
 * stand still with all terminals. So its folders are asked first, and as long as one is silent, nothing is there.
 */

const silent = new Set<string>()
let watched: () => readonly string[] = () => []
let tell: (folder: string) => void = () => {}
let asking: Promise<void> | undefined

/** `onSilent` hears of the first one that is silent, and again only after all have answered. */
export function watchFolders(folders: () => readonly string[], onSilent: (folder: string) => void): void {
  watched = folders
  tell = onSilent
}

/** To be awaited before each round of looks. */
export function askFolders(): Promise<void> {
  asking ??= askInTurn().finally(() => {
    asking = undefined
  })
  return asking
}

/** One after another, since each look that hangs keeps a thread. */
async function askInTurn(): Promise<void> {
  for (const folder of watched()) {
    if (await answers(folder)) silent.delete(folder)
    else {
      if (silent.size === 0) tell(folder)
      silent.add(folder)
    }
  }
}

async function answers(folder: string): Promise<boolean> {
  // What is known of the folder itself, the system may remember.
  const look = () => inTime(folder, () => statfs(folder).catch(() => 'not there'))
  if (await look()) return true
  // Where this process stood still itself, the answer has been waiting.
  await nextTurn()
  return (await look()) !== null
}

const isSilent = (path: fs.PathLike) =>
  silent.size > 0 && [...silent].some(folder => `${path}${sep}`.startsWith(`${folder}${sep}`))

export const existsSync: typeof fs.existsSync = path => !isSilent(path) && fs.existsSync(path)

export const statSync = ((path: fs.PathLike, options?: fs.StatSyncOptions) =>
  isSilent(path) && options?.throwIfNoEntry === false
    ? undefined
    : unlessSilent(fs.statSync)(path, options)) as typeof fs.statSync

export const readdirSync = unlessSilent(fs.readdirSync)
export const readFileSync = unlessSilent(fs.readFileSync)
export const realpathSync = unlessSilent(fs.realpathSync)
export const openSync = unlessSilent(fs.openSync)

function unlessSilent<Look extends (path: never, ...options: never[]) => unknown>(look: Look): Look {
  return ((path: never, ...options: never[]) => {
    if (isSilent(path)) throw new Error(silentWords(path))
    return look(path, ...options)
  }) as Look
}
