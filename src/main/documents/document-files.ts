import { realpath } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BROWSER_PAGE_EXTENSIONS, fileExtension } from '../../shared/text/file-paths'

export const MAX_DOCUMENT_BYTES = 64 * 1024 * 1024
export const MAX_SIDE_FILE_BYTES = 10_000_000

/** What a document may load from beside it. */
const SIDE_FILE_TYPES: Readonly<Record<string, string>> = {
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
const FETCHED_AS_STRANGER = new Set(['woff', 'woff2', 'ttf', 'otf', 'mjs', 'js', 'css'])

export const isDocument = (path: string) => BROWSER_PAGE_EXTENSIONS.has(fileExtension(path))

/** The headers of a file beside a document. */
export function sideFileHeaders(path: string): Record<string, string> {
  const extension = fileExtension(path)
  return {
    'Content-Type': SIDE_FILE_TYPES[extension]!,
    ...(FETCHED_AS_STRANGER.has(extension) && { 'Access-Control-Allow-Origin': 'null' }),
  }
}

/** Whether a path below a document's folder may be loaded: the document itself, and known files that aren't hidden. */
export function isOpenBeside(path: string, document: string): boolean {
  if (path === document) return true
  const segments = path.split('/')
  const isPlain = segments.every(segment => segment !== '' && !segment.startsWith('.'))
  return isPlain && (isDocument(path) || Object.hasOwn(SIDE_FILE_TYPES, fileExtension(path)))
}

/** The path below its folder that a document's frame asks for; null for one that isn't open. */
export function documentPath(encoded: string, document: string): string | null {
  try {
    const path = decodeURIComponent(encoded)
    return !/[\\\0]/.test(path) && isOpenBeside(path, document) ? path : null
  } catch {
    return null
  }
}

/** Many files that have nothing to do with each other lie here: a document sees none of the others. */
export async function isSharedFolder(folder: string, home: string): Promise<boolean> {
  const shared = [home, join(home, 'Downloads'), tmpdir(), '/tmp', '/private/tmp']
  const real = await Promise.all(shared.map(path => realpath(path).catch(() => path)))
  return [...shared, ...real].some(path => path.replace(/\/+$/, '') === folder)
}
