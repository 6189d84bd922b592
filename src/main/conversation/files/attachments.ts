import { randomBytes } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { mkdir, readFile, realpath, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { isAbsolute, join, sep } from 'node:path'
import type { AttachResult } from '../../../shared/conversation/chat-result'
import { ATTACHMENT_FOLDER } from '../../../shared/conversation/file-mentions'
import { fileExtension } from '../../../shared/text/file-paths'
import { reject } from '../rejections'

export const MAX_ATTACH_BYTES = 32 * 1024 * 1024
const SAFE_EXTENSION = /^[a-z0-9]{1,8}$/

const DRAWN_IMAGE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
}

/**
 * The folder for files that come with messages: below the system's temporary one, which others may share. What somebody
 * else made there could be read or replaced by them, so then it is one below a folder of our own.
 */
export function chatAttachmentRoot(ownFolder: string): string {
  const shared = join(tmpdir(), ATTACHMENT_FOLDER)
  return isOurs(shared) ? shared : join(ownFolder, ATTACHMENT_FOLDER)
}

function isOurs(folder: string): boolean {
  try {
    mkdirSync(folder, { mode: 0o700, recursive: true })
    const found = lstatSync(folder)
    if (!found.isDirectory() || found.uid !== process.getuid?.()) return false
    if ((found.mode & 0o077) !== 0) chmodSync(folder, 0o700)
    return true
  } catch {
    return false
  }
}

/** Stores a file that came without a place on the disk, so that an agent can read it. */
export async function saveChatAttachment(
  folder: string,
  name: string,
  bytes: unknown,
): Promise<AttachResult> {
  if (!(bytes instanceof ArrayBuffer) && !ArrayBuffer.isView(bytes)) {
    return reject('unreadable', 'The file could not be read.')
  }
  if (bytes.byteLength > MAX_ATTACH_BYTES) return reject('too_large', 'Files are limited to 32 MB.')
  const view = ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : new Uint8Array(bytes)
  const now = new Date()
  const day = join(folder, now.toISOString().slice(0, 10))
  const path = join(day, `${now.getTime()}-${randomBytes(4).toString('hex')}${storedExtension(name)}`)
  try {
    await mkdir(day, { recursive: true, mode: 0o700 })
    await writeFile(path, view, { flag: 'wx', mode: 0o600 })
    return { status: 'attached', path }
  } catch (error) {
    return reject('unreadable', `Could not store the file: ${(error as Error).message}`)
  }
}

/** The stored files that a text names, such as what somebody has written and not yet sent. */
export function attachmentsIn(folder: string, text: string): string[] {
  const names = text.match(/\d{4}-\d\d-\d\d\/\d+-[0-9a-f]{8}(?:\.[a-z0-9]{1,8})?/g) ?? []
  return names.map(name => join(folder, name))
}

function storedExtension(name: string): string {
  const [, ...parts] = name.normalize('NFC').toLowerCase().split('.')
  const extension = parts.at(-1) ?? ''
  return SAFE_EXTENSION.test(extension) ? `.${extension}` : ''
}

/** A stored picture as a data URL; null for anything that isn't one, or that lies elsewhere. */
export async function readChatAttachmentImage(folder: string, path: string): Promise<string | null> {
  const type = DRAWN_IMAGE_TYPES[fileExtension(path)]
  if (!type || !isAbsolute(path)) return null
  try {
    const [root, target] = await Promise.all([realpath(folder), realpath(path)])
    if (!target.startsWith(root + sep)) return null
    const found = await stat(target)
    if (!found.isFile() || found.size === 0 || found.size > MAX_ATTACH_BYTES) return null
    return `data:${type};base64,${(await readFile(target)).toString('base64')}`
  } catch {
    return null
  }
}
