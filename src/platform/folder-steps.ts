/*
 * Backs a dialog in which a person walks through folders and makes new ones. Both ways end in
 * `openFolder`, which answers either the folder with the names of those inside it, or a problem
 * put into words. Look-ups of what exists go through `inTime`, so that a disk that doesn't answer
 * can't hold up the dialog. Failures of the file system become sentences here and are not thrown
 * on.
 */
import type { Dirent } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { FolderView } from './dialog-views'
import type { LookInTime } from './look-in-time'
import { privacyRefusal } from './privacy-refusal'

/**
 * A problem says which field it belongs to: `path` from opening, `name` from making.
 */
type Step = Pick<FolderView, 'folder' | 'folders'> | { problem: FolderView['problem'] }

/** Takes a path as a person types it: from the home folder with "~", else from the folder that is open. */
export const expandPath = (typed: string, open: string, home: string): string =>
  resolve(open, typed.trim().replace(/^~(?=\/|$)/, home))

/** Names that begin with a dot stay out of the list, but their paths can be typed. */
export async function openFolder(folder: string, inTime: LookInTime): Promise<Step> {
  try {
    // An empty folder gives an empty array, which still counts as an answer; only a missing result
    // means that time ran out.
    const entries = await inTime(folder, () => readdir(folder, { withFileTypes: true }))
    if (entries) return { folder, folders: await foldersAmong(entries, folder, inTime) }
    return { problem: { with: 'path', text: `“${folder}” does not answer. Its disk may be gone.` } }
  } catch (error) {
    return { problem: { with: 'path', text: whyNotOpened(folder, error) } }
  }
}

async function foldersAmong(
  entries: readonly Dirent[],
  folder: string,
  inTime: LookInTime,
): Promise<string[]> {
  const shown = entries.filter(({ name }) => !name.startsWith('.'))
  const links = shown.filter(entry => entry.isSymbolicLink())
  // Each by itself: one may lead to a network disk that is gone.
  const paths = links.map(({ name }) => join(folder, name))
  // A link whose target doesn't answer counts as no folder and drops out, while the rest of the
  // list is still shown.
  const linked = await Promise.all(paths.map(path => inTime(path, () => isFolder(path))))
  // `linked` has the order of `links`, so the index pairs them. Linked folders come after the real
  // ones; nothing is sorted here.
  const all = [...shown.filter(entry => entry.isDirectory()), ...links.filter((_, index) => linked[index])]
  return all.map(({ name }) => name)
}

/** Makes a folder in the one that is open, and opens it. */
export async function createFolder(parent: string, typed: string, inTime: LookInTime): Promise<Step> {
  const name = typed.trim()
  const refuse = (text: string): Step => ({ problem: { with: 'name', text } })
  if (!name) return refuse('The folder needs a name.')
  if (name.includes('/')) return refuse('A name has no “/”.')
  try {
    // Not recursive, so a name that exists fails with `EEXIST` instead of being opened as if it
    // were new.
    await mkdir(join(parent, name))
  } catch (error) {
    return refuse(whyNotMade(name, error))
  }
  return openFolder(join(parent, name), inTime)
}

/**
 * `stat` follows links, so a link to a folder counts. A broken link or a failed look-up gives
 * false.
 */
export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  )
}

/**
 * A privacy refusal goes first, since its text would otherwise be lost to the general one for its
 * code.
 */
function whyNotOpened(folder: string, error: unknown): string {
  const refusal = privacyRefusal(error)
  if (refusal) return refusal
  switch ((error as NodeJS.ErrnoException).code) {
    case 'ENOENT':
      return `There is no folder “${folder}”.`
    case 'ENOTDIR':
      return `“${folder}” is not a folder.`
    case 'EACCES':
    case 'EPERM':
      return `You have no permission to open “${folder}”.`
    default:
      // The person sees no cause for an unexpected code, so it goes to the log.
      console.error('[dialogs] A folder could not be read:', error)
      return `“${folder}” could not be read.`
  }
}

function whyNotMade(name: string, error: unknown): string {
  const refusal = privacyRefusal(error)
  if (refusal) return refusal
  switch ((error as NodeJS.ErrnoException).code) {
    case 'EEXIST':
      return `“${name}” is there already.`
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return 'You have no permission to make folders here.'
    case 'ENAMETOOLONG':
      return 'The name is too long.'
    case 'ENOSPC':
      return 'The disk is full.'
    default:
      console.error('[dialogs] A folder could not be made:', error)
      return 'The folder could not be made.'
  }
}
