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

/** One whose body may have been packed before it was asked for. */
export type PackedAnswer = Omit<PageAnswer, 'body'> & { body: Uint8Array | Packed }

/** Bytes as the browser takes them, in base64. */
export class Packed {
  readonly text: Uint8Array

  constructor(bytes: Uint8Array | string) {
    this.text = Buffer.from(Buffer.from(bytes as Uint8Array).toString('base64'), 'latin1')
  }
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
 * are; what asks for none, such as a page made of data, is stopped here. In place of a frame that is, the browser shows an error. So
 * what it stops elsewhere, or `page/page-limits.ts` does, passes.
 */
const POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  'frame-src http: https: tel: mailto: blob:',
  "object-src 'none'",
  "base-uri 'none'",
].join('; ')

/**
 * Answers the application's own pages from the folder they were built into, or from a development server, which
 * then stands behind the same origin.
 */
export class PageFiles {
  private readonly ahead = new Map<string, Packed>()

  constructor(
    private readonly folder: string,
    private readonly developmentServer?: string,
  ) {}

  /** Packs a page, such as "/index.html", and what it loads first. That takes far longer than to read it, and the page would wait. */
  async readAhead(page: string): Promise<void> {
    if (this.developmentServer) return
    const text = await readFile(join(this.folder, page), 'utf8')
    this.ahead.set(page, new Packed(text))
    for (const [, path] of text.matchAll(/"(\/assets\/[^"]+)"/g)) {
      this.ahead.set(path!, new Packed(await readFile(join(this.folder, path!))))
    }
  }

  readonly serve = async ({ address }: PageRequest): Promise<PackedAnswer> => {
    const { pathname, search } = new URL(address)
    if (this.developmentServer) {
      const answer = await fetch(new URL(pathname + search, this.developmentServer))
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
      const body = this.ahead.get(path) ?? (await readFile(join(this.folder, path)))
      this.ahead.delete(path)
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

export const notFound = () => ({
  status: 404,
  headers: { 'content-type': 'text/plain; charset=utf-8' },
  body: new TextEncoder().encode('Not found'),
})
