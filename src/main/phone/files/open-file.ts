import { constants } from 'node:fs'
import { type FileHandle, open, realpath } from 'node:fs/promises'
import { basename, isAbsolute, normalize } from 'node:path'
import type { PhoneFileRefusalReason } from '../../../shared/phone/files'
import type { PhoneRole } from '../../../shared/phone/state'
import { fileExtension, SYSTEM_TYPES } from '../../../shared/text/file-paths'
import { inTime } from '../../disk/in-time'
import { BINARY_SCAN_BYTES, isText } from '../../disk/text-bytes'
import { isInside, type ProtectedPlaces } from './protected-places'

const MAX_PATH_BYTES = 4096

const IMAGE_TYPES = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico', 'bmp'])
const HTML_TYPES = new Set(['html', 'htm', 'xhtml'])
const BINARY = 'application/octet-stream'
const MIME: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
  bmp: 'image/bmp',
  pdf: 'application/pdf',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  zip: 'application/zip',
  html: 'text/html',
  htm: 'text/html',
  xhtml: 'application/xhtml+xml',
}

/** Where a file was named, which is what opens it to phones. */
export interface FileSource {
  path: string
  /** The folder that the session works in. */
  cwd?: string | undefined
  grants(path: string): boolean
}

export interface OpenedFile {
  handle: FileHandle
  /** As it was asked for: a link has a name of its own. */
  name: string
  /** Without links. */
  realPath: string
  size: number
  modifiedAt: string
  extension: string
  kind: 'image' | 'download' | 'html' | 'text'
  mime: string
  /** Of downloads: why they aren't shown. */
  why?: 'type' | 'binary'
}

interface FileGate {
  role: PhoneRole
  /** Whether the phone's own page asks. */
  isFromPage: boolean
  /** Files are open below these, and below the session's own folder. */
  roots: readonly string[]
  protectedPlaces: ProtectedPlaces
  /** A folder that is open although it may lie in a protected one. */
  openFolder?: string | undefined
}

/** Opens a file for a phone, or tells why not. Whoever gets it closes it. */
export async function openGrantedFile(
  source: FileSource,
  gate: FileGate,
): Promise<OpenedFile | PhoneFileRefusalReason> {
  if (gate.role !== 'drive') return 'view_only'
  if (!gate.isFromPage) return 'cross_site'
  const path = usablePath(source.path)
  if (!path) return 'bad_path'
  if (!source.grants(path)) return 'not_mentioned'
  const opening = openFile(path, source.cwd, gate)
  try {
    const opened = await inTime(path, () => opening)
    if (opened) return opened
    // Nobody waits for it any more.
    opening.then(late => (typeof late === 'string' ? undefined : late.handle.close())).catch(() => {})
    return 'unreadable'
  } catch (error) {
    return refusalFor(error)
  }
}

async function openFile(
  path: string,
  cwd: string | undefined,
  { roots, protectedPlaces, openFolder }: FileGate,
): Promise<OpenedFile | PhoneFileRefusalReason> {
  const realPath = await realpath(path)
  if (!openFolder || !(await withinRoots(realPath, [openFolder]))) {
    if (!(await withinRoots(realPath, [...roots, cwd ?? '']))) return 'outside_roots'
    const isProtected = await protectedPlaces.read()
    if (isProtected(path) || isProtected(realPath)) return 'protected'
  }
  // Nothing waits for a named pipe.
  const handle = await open(realPath, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY)
  try {
    const status = await handle.stat()
    if (!status.isFile()) {
      await handle.close()
      return 'not_a_file'
    }
    const extension = fileExtension(path)
    return {
      handle,
      name: basename(path).normalize(),
      realPath,
      size: status.size,
      modifiedAt: status.mtime.toISOString(),
      extension,
      ...(await kindOf(handle, extension)),
    }
  } catch (error) {
    await handle.close()
    throw error
  }
}

const refusalFor = (error: unknown): PhoneFileRefusalReason =>
  ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code!) ? 'unreadable' : 'not_found'

function usablePath(path: string): string | null {
  const isUsable =
    isAbsolute(path) && Buffer.byteLength(path) <= MAX_PATH_BYTES && !/[\x00-\x1f\x7f]/.test(path)
  return isUsable ? normalize(path) : null
}

async function withinRoots(path: string, roots: readonly string[]): Promise<boolean> {
  const named = roots.filter(root => root.replace(/\/+$/, '') !== '')
  const real = await Promise.all(named.map(root => realpath(root).catch(() => root)))
  return [...named, ...real].some(root => isInside(path, root))
}

async function kindOf(
  handle: FileHandle,
  extension: string,
): Promise<Pick<OpenedFile, 'kind' | 'mime' | 'why'>> {
  const mime = MIME[extension] ?? BINARY
  if (IMAGE_TYPES.has(extension)) return { kind: 'image', mime }
  if (SYSTEM_TYPES.has(extension)) return { kind: 'download', mime, why: 'type' }
  if (HTML_TYPES.has(extension)) return { kind: 'html', mime }
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(BINARY_SCAN_BYTES), 0, BINARY_SCAN_BYTES, 0)
  return isText(buffer.subarray(0, bytesRead))
    ? { kind: 'text', mime: 'text/plain; charset=utf-8' }
    : { kind: 'download', mime: BINARY, why: 'binary' }
}

/** Tells whether a path is one of those that are open, however either is spelled. */
export function grantsOf(paths: Iterable<string>): (path: string) => boolean {
  const granted = new Set([...paths].map(comparable))
  return path => granted.has(comparable(path))
}

const comparable = (path: string) => normalize(path).normalize()
