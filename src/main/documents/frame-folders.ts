import { randomBytes } from 'node:crypto'
import { constants } from 'node:fs'
import { type FileHandle, open, realpath } from 'node:fs/promises'
import { join, relative } from 'node:path'
import type { PageAnswer, PageRequest } from '../../platform/page-files'
import { inTime } from '../disk/in-time'
import { askedPath, isDocument } from './document-files'
import { bridgeOffset, DOCUMENT_HEAD_BYTES } from './document-head'

const HOSTS_KEPT = 1000
const ADDRESS = /^[a-z-]+:\/\/([\da-f]+)\/([^?#]+)/

const NOT_FOUND: PageAnswer = {
  status: 404,
  headers: { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' },
  body: Buffer.from('Not found'),
}

interface FrameFolder {
  /** Without links. */
  root: string
}

export interface FrameRules<Folder> {
  scheme: string
  /** Runs in each page before its own scripts. */
  bridge: string
  /** Whether a path below the folder may be read. */
  isOpen(path: string, folder: Folder): boolean
  maxBytes(path: string): number
  /** Of a page, by its beginning; null for one that can't be shown. */
  charsetOf(head: Buffer): string | null
  /** Of all other files. */
  headersOf(path: string): Record<string, string>
  /** What pages below the base address may load and do. */
  policy(base: string, folder: Folder): string
}

/** Folders with pages from others, each open to the frame that shows one of them, and to nobody else. */
export class FrameFolders<Folder extends FrameFolder> {
  /**
   * By the hosts of their frames. Each opening has one of its own, so that the browser gives it a process of its own: one that
   * hangs disturbs no other. The one that was asked for something the longest ago comes first: what lies open stays.
   */
  private readonly opened = new Map<string, Folder>()
  private readonly bridge: Buffer

  constructor(private readonly rules: FrameRules<Folder>) {
    this.bridge = Buffer.from(`<script>${rules.bridge}</script>`)
  }

  /** Answers the address of a page in the folder. */
  open(folder: Folder, page: string): string {
    for (const host of this.opened.keys()) {
      if (this.opened.size < HOSTS_KEPT) break
      this.opened.delete(host)
    }
    const host = randomBytes(24).toString('hex')
    this.opened.set(host, folder)
    return this.baseOf(host) + page.split('/').map(encodeURIComponent).join('/')
  }

  /** Frames that show such a folder load nothing more. */
  close(isClosed: (folder: Folder) => boolean): void {
    for (const [host, folder] of this.opened) if (isClosed(folder)) this.opened.delete(host)
  }

  /** Answers a frame. Whatever is wrong, it learns nothing of what lies elsewhere. */
  readonly serve = async ({ address, method }: PageRequest): Promise<PageAnswer> => {
    const [, host = '', encoded = ''] = ADDRESS.exec(address) ?? []
    const folder = this.opened.get(host)
    const path = folder && (await this.find(folder, encoded))
    const file = path && (await openToRead(path).catch(() => null))
    if (!file) return NOT_FOUND
    if (this.opened.delete(host)) this.opened.set(host, folder)
    try {
      const policy = this.rules.policy(this.baseOf(host), folder)
      const answer = await this.answerWith(file, path, policy, method)
      if (answer.status !== 200 || method === 'HEAD') await file.close()
      return answer
    } catch {
      await file.close()
      return NOT_FOUND
    }
  }

  /** The file that a frame asks for, without links, if it is open to it. */
  private async find(folder: Folder, encoded: string): Promise<string | null> {
    const isOpen = (path: string) => this.rules.isOpen(path, folder)
    const path = askedPath(encoded, isOpen)
    if (!path) return null
    const place = join(folder.root, path)
    const real = await inTime(place, () => realpath(place)).catch(() => null)
    return real && isOpen(relative(folder.root, real)) ? real : null
  }

  private async answerWith(
    file: FileHandle,
    path: string,
    policy: string,
    method: string,
  ): Promise<PageAnswer> {
    const status = await file.stat()
    if (!status.isFile() || status.size > this.rules.maxBytes(path)) return NOT_FOUND
    const headers = {
      'Content-Security-Policy': policy,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    }
    if (method === 'HEAD') return { status: 200, headers, body: Buffer.alloc(0) }
    if (!isDocument(path)) {
      return {
        status: 200,
        headers: { ...headers, ...this.rules.headersOf(path) },
        body: file.createReadStream(),
      }
    }
    const head = await readHead(file)
    const charset = this.rules.charsetOf(head)
    if (!charset) return NOT_FOUND
    const start = bridgeOffset(head)
    const body = file.createReadStream({ start })
    body.unshift(Buffer.concat([head.subarray(0, start), this.bridge]))
    return { status: 200, headers: { ...headers, 'Content-Type': `text/html; charset=${charset}` }, body }
  }

  private readonly baseOf = (host: string) => `${this.rules.scheme}://${host}/`
}

/** A named pipe would wait for somebody to write into it. */
export const openToRead = (path: string) => open(path, constants.O_RDONLY | constants.O_NONBLOCK)

export async function readHead(file: FileHandle): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(DOCUMENT_HEAD_BYTES), position: 0 })
  return buffer.subarray(0, bytesRead)
}
