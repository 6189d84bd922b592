import type { Dirent, Stats } from 'node:fs'
import { join } from 'node:path'
import { readdirSync, statSync } from './answering'

interface FolderFiles {
  folder: string
  /** The files that lie directly in it. */
  names: string[]
  /** False when some of it could not be looked at: what is not listed may still exist. */
  complete: boolean
}

/**
 * A folder and those down to `depth` levels below it, each when it is asked for. Names that sort last come first:
 * agents name folders and files by the time.
 */
export function* foldersWithFiles(folder: string, depth: number): Generator<FolderFiles> {
  const entries = entriesOf(folder)
  const names: string[] = []
  const below: string[] = []
  let complete = entries !== null
  for (const entry of entries ?? []) {
    const target = entry.isSymbolicLink() ? targetOf(join(folder, entry.name)) : entry
    if (target?.isFile()) names.push(entry.name)
    else if (target?.isDirectory()) below.push(entry.name)
    else if (!target) complete = false
  }
  yield { folder, names: latestFirst(names), complete }
  if (depth === 0) return
  for (const name of latestFirst(below)) yield* foldersWithFiles(join(folder, name), depth - 1)
}

function latestFirst(names: string[]): string[] {
  return names.sort().reverse()
}

function entriesOf(folder: string): Dirent[] | null {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return null
  }
}

/** What a link leads to; null when that is not there now, as on a drive that isn't mounted. */
function targetOf(link: string): Stats | null {
  try {
    return statSync(link)
  } catch {
    return null
  }
}
