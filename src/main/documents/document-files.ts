import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { BROWSER_PAGE_EXTENSIONS, fileExtension } from '../../shared/text/file-paths'
import { temporaryFolders } from '../disk/temporary-folders'

export const MAX_DOCUMENT_BYTES = 64 * 1024 * 1024
export const MAX_SIDE_FILE_BYTES = 10_000_000

/** What a document may load from beside it. */
export const SIDE_FILE_TYPES: Readonly<Record<string, string>> = {
  css: 'text/css; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
}
/** A sandboxed frame asks for these as a stranger would, who has to be let in. */
const FETCHED_AS_STRANGER = new Set(['woff', 'woff2', 'ttf', 'otf', 'mjs', 'js', 'css', 'json', 'wasm'])

export const isDocument = (path: string) => BROWSER_PAGE_EXTENSIONS.has(fileExtension(path))

/** The headers of a file beside a page. */
export function sideFileHeaders(path: string, types = SIDE_FILE_TYPES): Record<string, string> {
  const extension = fileExtension(path)
  return {
    'Content-Type': types[extension]!,
    ...(FETCHED_AS_STRANGER.has(extension) && { 'Access-Control-Allow-Origin': 'null' }),
  }
}

/** Whether a page may load a path below its folder: known files that aren't hidden. */
export function isOpenFile(path: string, types = SIDE_FILE_TYPES): boolean {
  const isPlain = path.split('/').every(segment => segment !== '' && !segment.startsWith('.'))
  return isPlain && (isDocument(path) || Object.hasOwn(types, fileExtension(path)))
}

/** A document itself is open whatever its name. */
export const isOpenBeside = (path: string, document: string) => path === document || isOpenFile(path)

/** The path below its folder that a frame asks for; null for one that isn't open. */
export function askedPath(encoded: string, isOpen: (path: string) => boolean): string | null {
  try {
    const path = decodeURIComponent(encoded)
    return !/[\\\0]/.test(path) && isOpen(path) ? path : null
  } catch {
    return null
  }
}

export const documentPath = (encoded: string, document: string) =>
  askedPath(encoded, path => isOpenBeside(path, document))

/** Many files that have nothing to do with each other lie here: a document sees none of the others. */
export async function isSharedFolder(folder: string, home: string): Promise<boolean> {
  const shared = [home, join(home, 'Downloads'), ...temporaryFolders()]
  const real = await Promise.all(shared.map(path => realpath(path).catch(() => path)))
  return [...shared, ...real].some(path => path.replace(/\/+$/, '') === folder)
}
