import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'
import type { Readable } from 'node:stream'

export interface PageRequest {
  method: string
  address: string
  headers: Record<string, string>
}

export interface PageAnswer {
  status: number
  headers: Record<string, string>
  /** A stream for what is large. */
  body: Uint8Array | Readable
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.txt': 'text/plain; charset=utf-8',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/**
 * What the pages load is ours. Frames that want to leave their scheme are stopped when they ask for the address, and stay as they
 * are; what asks for none, such as a page made of data, is stopped here.
 */
const POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  'frame-src http: https:',
  "object-src 'none'",
  "base-uri 'none'",
].join('; ')

/**
 * Answers the application's own pages from the folder they were built into, or from a development server, which
 * then stands behind the same origin.
 */
export function servePageFiles(folder: string, developmentServer?: string) {
  return async ({ address }: PageRequest): Promise<PageAnswer> => {
    const { pathname, search } = new URL(address)
    if (developmentServer) {
      const answer = await fetch(new URL(pathname + search, developmentServer))
      const type = answer.headers.get('content-type') ?? 'application/octet-stream'
      return {
        status: answer.status,
        headers: { 'content-type': type },
        body: new Uint8Array(await answer.arrayBuffer()),
      }
    }
    // The address is already free of "..": normalising guards against an encoded one.
    const path = normalize(decodeURIComponent(pathname === '/' ? '/index.html' : pathname))
    if (path.includes('..')) return notFound()
    try {
      const body = await readFile(join(folder, path))
      const type = TYPES[extname(path)] ?? 'application/octet-stream'
      // Their names change with their contents, so a page that is loaded again needs none of them again.
      const cache = pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-store'
      const headers = { 'content-type': type, 'cache-control': cache, 'content-security-policy': POLICY }
      return { status: 200, headers, body }
    } catch {
      return notFound()
    }
  }
}

export const notFound = (): PageAnswer => ({
  status: 404,
  headers: { 'content-type': 'text/plain; charset=utf-8' },
  body: new TextEncoder().encode('Not found'),
})
