import { lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** In the folder of an application that was unpacked: names all files that its archive brought, one a line. */
const BROUGHT = 'runtime/files'

/** Puts the new version where the old one lies, with all else that people keep there. */
export function replaceInstallation(folder: string, fresh: string): void {
  finishReplacement(folder)
  const previous = previousOf(folder)
  renameSync(folder, previous)
  try {
    renameSync(fresh, folder)
  } catch (error) {
    renameSync(previous, folder)
    throw error
  }
  finishReplacement(folder)
}

/** Removes the old version, which is still there when Orvane was killed as it did this. */
export function finishReplacement(folder: string): void {
  const previous = previousOf(folder)
  if (!found(previous)) return
  moveOthers(previous, folder)
  rmSync(previous, { recursive: true, force: true })
}

const previousOf = (folder: string) => `${folder}.previous`

/** Moves what didn't come with the archive. */
function moveOthers(from: string, to: string): void {
  // Without its list, it is half removed, or older than these lists.
  const brought = broughtTo(from) ?? broughtTo(to)?.map(file => file.split('/')[0]!) ?? []
  const isShared = (path: string) =>
    brought.some(file => file.startsWith(`${path}/`)) || found(join(to, path))?.isDirectory()
  const move = (folder: string) => {
    for (const entry of readdirSync(join(from, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name)
      if (brought.includes(path)) continue
      if (entry.isDirectory() && isShared(path)) {
        move(path)
        continue
      }
      let place = join(to, path)
      while (found(place)) place += '.previous'
      mkdirSync(dirname(place), { recursive: true })
      renameSync(join(from, path), place)
    }
  }
  move('')
}

function broughtTo(folder: string): string[] | undefined {
  try {
    return readFileSync(join(folder, BROUGHT), 'utf8').trimEnd().split('\n')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

const found = (path: string) => lstatSync(path, { throwIfNoEntry: false })
