import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { extname, join, normalize } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { COMPUTER_WORD } from '../../computer-word'
import { asRecord, type JsonRecord, parseRecord, textOf } from '../../disk/json-record'
import { EventLoopTurns } from '../../event-loop-turns'
import { acceptsGzip, failure, NOT_FOUND, send } from './exchange'

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
}
/** The others are compressed already. */
const COMPRESSED_TYPES = new Set(['.html', '.js', '.css', '.json', '.webmanifest', '.svg', '.ttf'])

const PAGE = 'phone.html'
const WORKER = 'phone/sw.js'
const MANIFEST = 'phone/manifest.webmanifest'
const FILES: Readonly<Record<string, string>> = {
  '/': PAGE,
  '/index.html': PAGE,
  '/phone.html': PAGE,
  '/sw.js': WORKER,
  '/manifest.webmanifest': MANIFEST,
  '/phone/manifest.webmanifest': MANIFEST,
}
const PIECE_BYTES = 64 * 1024
const ICON = /^\/phone\/[a-z0-9-]+\.png$/
const ASSETS = 'assets/'

/** The few lines that stand in the page itself may run, too. */
const policyOf = (page: string) =>
  [
    "default-src 'self'",
    [
      "script-src 'self'",
      ...Array.from(page.matchAll(/<script>(.*?)<\/script>/gs), ([, code]) => hashOf(code!)),
    ].join(' '),
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "connect-src 'self'",
    "worker-src 'self'",
    "manifest-src 'self'",
    "base-uri 'none'",
    "frame-ancestors 'none'",
    "form-action 'self'",
  ].join('; ')

const hashOf = (code: string) => `'sha256-${createHash('sha256').update(code).digest('base64')}'`

const compress = promisify(gzip)

interface Content {
  bytes: Buffer
  policy: string | null
}

/** The page itself, which everybody may load who can reach the server, and nothing else of what was built. */
export class PageFiles {
  private assets: Promise<ReadonlySet<string>> | undefined
  /**
   * By name and encoding. Many may ask for a file at once and take nothing of it, so all get the same copy. Assets never change
   * under one name, and the others are small.
   */
  private readonly keptAssets = new Map<string, Promise<Content>>()
  private readonly turns = new EventLoopTurns()

  /** The folder of the built pages. */
  constructor(private readonly folder: string) {}

  async serve(path: string, response: ServerResponse): Promise<void> {
    await this.turns.next()
    // Thousands may ask and be gone before it is their turn.
    if (response.destroyed) return
    const name = await this.fileFor(path)
    // It loads other files once it was built anew.
    if (name === PAGE) this.assets = undefined
    if (!name) return send(response, NOT_FOUND)
    const type = extname(name)
    const isAsset = name.startsWith(ASSETS)
    const isZipped = COMPRESSED_TYPES.has(type) && acceptsGzip(response.req)
    const content = await this.content(name, isZipped).catch(() => null)
    if (!content) {
      const missing = failure(503, 'The phone page is not built. Run "npm start".')
      return send(response, name === PAGE ? missing : NOT_FOUND)
    }
    response.writeHead(200, {
      'Content-Type': TYPES[type] ?? 'application/octet-stream',
      'Content-Length': content.bytes.length,
      'Cache-Control': isAsset ? 'public, max-age=31536000, immutable' : 'no-cache',
      ...(isZipped && { 'Content-Encoding': 'gzip' }),
      ...(COMPRESSED_TYPES.has(type) && { Vary: 'Accept-Encoding' }),
      ...(content.policy && { 'Content-Security-Policy': content.policy }),
      ...(name === WORKER && { 'Service-Worker-Allowed': '/' }),
    })
    // Who has gone needs no more of it.
    await pipeline(Readable.from(this.pieces(content.bytes)), response).catch(() => response.destroy())
  }

  /** To write a large file at once takes as long as hundreds of other requests. */
  private async *pieces(content: Buffer): AsyncGenerator<Buffer> {
    for (let start = 0; start < content.length; start += PIECE_BYTES) {
      if (start > 0) await this.turns.next()
      yield content.subarray(start, start + PIECE_BYTES)
    }
  }

  private async fileFor(path: string): Promise<string | null> {
    if (Object.hasOwn(FILES, path)) return FILES[path]!
    const name = normalize(path.slice(1))
    if (ICON.test(path)) return name
    if (!name.startsWith(ASSETS)) return null
    this.assets ??= readAssets(this.folder)
    return (await this.assets).has(name) ? name : null
  }

  private content(name: string, isZipped: boolean): Promise<Content> {
    const key = `${name}${isZipped ? ' zipped' : ''}`
    const known = this.keptAssets.get(key)
    if (known) return known
    const content = contentOf(name, join(this.folder, name)).then(async plain => ({
      bytes: isZipped ? await compress(plain) : plain,
      policy: name === PAGE ? policyOf(plain.toString()) : null,
    }))
    if (name.startsWith(ASSETS)) {
      this.keptAssets.set(key, content)
      content.catch(() => this.keptAssets.delete(key))
    }
    return content
  }
}

async function contentOf(name: string, file: string): Promise<Buffer> {
  const content = await readFile(file)
  if (name !== PAGE && name !== MANIFEST) return content
  return Buffer.from(content.toString().replace(/(?<=data-computer="|Your )Mac\b/, COMPUTER_WORD))
}

/** What the phone's page loads, now or later; none without the list that is written when the pages are built. */
async function readAssets(folder: string): Promise<ReadonlySet<string>> {
  const manifest = parseRecord(await readFile(join(folder, 'asset-manifest.json'), 'utf8').catch(() => ''))
  const entries = new Set(
    Object.keys(asRecord(manifest))
      .filter(key => key.endsWith(PAGE))
      .slice(0, 1),
  )
  const assets = new Set<string>()
  for (const key of entries) {
    const entry = asRecord(manifest?.[key])
    for (const file of [textOf(entry['file']), ...textsIn(entry, 'css'), ...textsIn(entry, 'assets')]) {
      assets.add(normalize(file))
    }
    for (const next of [...textsIn(entry, 'imports'), ...textsIn(entry, 'dynamicImports')]) entries.add(next)
  }
  return assets
}

function textsIn(entry: JsonRecord, name: string): string[] {
  const list = entry[name]
  return Array.isArray(list) ? list.map(textOf) : []
}
