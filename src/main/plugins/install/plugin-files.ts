/*
 * Walks a plugin's folder depth first and collects the path and size of its files, with the sum of
 * the sizes. One listing is handed down through the recursion and filled in place, so both limits
 * count for the whole tree and not for each folder. A Refusal leaves as it is; other errors become
 * an "unreadable" one.
 */
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginInstallPreview } from '../../../shared/plugins/install'
import { Refusal } from '../../refusal'

const MAX_FILES = 5000
const MAX_TOTAL_BYTES = 200 * 1024 * 1024
const NOT_LISTED = ['.git', 'node_modules']

export interface PluginFiles extends Pick<PluginInstallPreview, 'files' | 'totalBytes'> {
  /** Folders with more files, which nobody would read. */
  unlisted: string[]
}

/** All files of a plugin. Links are files, and never followed. */
export async function listPluginFiles(folder: string): Promise<PluginFiles> {
  const listing: PluginFiles = { files: [], totalBytes: 0, unlisted: [] }
  try {
    await addFolder(listing, folder, '')
    return listing
  } catch (error) {
    if (error instanceof Refusal) throw error
    throw new Refusal('unreadable', `Could not read the folder (${(error as Error).message.slice(0, 120)})`)
  }
}

const { compare } = new Intl.Collator()

async function addFolder(listing: PluginFiles, root: string, folder: string): Promise<void> {
  const entries = await readdir(join(root, folder), { withFileTypes: true })
  for (const entry of entries.sort((a, b) => compare(a.name, b.name))) {
    // The folder is empty at the root and ends in a slash below it: "lib/" and "a.js" give
    // "lib/a.js".
    const path = folder + entry.name
    if (entry.isDirectory()) {
      if (!NOT_LISTED.includes(entry.name)) await addFolder(listing, root, `${path}/`)
      else if (entry.name !== '.git') listing.unlisted.push(`${path}/`)
    } else if (entry.isFile() || entry.isSymbolicLink()) {
      // Measures a link itself, so one that points to a huge file adds only its own few bytes.
      const { size } = await lstat(join(root, path))
      listing.files.push({ path, size })
      listing.totalBytes += size
      if (listing.files.length > MAX_FILES) throw new Refusal('too_large', `More than ${MAX_FILES} files`)
      if (listing.totalBytes > MAX_TOTAL_BYTES) throw new Refusal('too_large', 'Larger than 200 MB')
    }
  }
}
