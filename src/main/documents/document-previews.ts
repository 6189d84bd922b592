import { randomBytes } from 'node:crypto'
import { constants } from 'node:fs'
import { type FileHandle, open, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import type { PageAnswer, PageRequest } from '../../platform/page-files'
import { privacyRefusal } from '../../platform/privacy-refusal'
import type { DocPreviewRefusal, DocPreviewResult } from '../../shared/documents'
import { inTime } from '../disk/in-time'
import {
  documentPath,
  isDocument,
  isOpenBeside,
  isSharedFolder,
  MAX_DOCUMENT_BYTES,
  MAX_SIDE_FILE_BYTES,
  sideFileHeaders,
} from './document-files'
import { bridgeOffset, DOCUMENT_HEAD_BYTES, documentCharset } from './document-head'
import { documentPolicy } from './document-policy'

export const DOC_PREVIEW_SCHEME = 'orvane-doc'
const TOKENS_KEPT = 32
const ADDRESS = /^orvane-doc:\/\/([\da-f]+)\/([^?#]+)/

const REFUSALS: Readonly<Record<DocPreviewRefusal, string>> = {
  not_found: 'File not found',
  not_html: 'Not an HTML document',
  too_large: 'Larger than the 64 MB the preview draws. Open it in the browser.',
  not_a_file: 'Not a file',
  bad_encoding: 'This page is not in an encoding the preview reads. Open it in the browser.',
}

const NOT_FOUND: PageAnswer = {
  status: 404,
  headers: { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' },
  body: Buffer.from('Not found'),
}

interface OpenDocument {
  /** The folder that holds it, without links. */
  root: string
  document: string
  /** The files beside it are open, too. */
  sideFiles: boolean
}

/** Pages that agents wrote, drawn in the windows: with what lies beside them, and with nothing else. */
export class DocumentPreviews {
  /**
   * By the hosts of their frames. Each opening has one of its own, so that the browser gives it a process of its own: one that
   * hangs disturbs no other. The oldest comes first.
   */
  private readonly opened = new Map<string, OpenDocument>()
  private readonly bridge: Buffer

  constructor(
    private readonly home: string,
    /** Runs in each document before its own scripts. */
    bridge: string,
  ) {
    this.bridge = Buffer.from(`<script>${bridge}</script>`)
  }

  async open(path: unknown): Promise<DocPreviewResult> {
    if (typeof path !== 'string' || !isAbsolute(path)) return refuse('not_found')
    try {
      const result = await inTime(path, () => this.openFile(path))
      return result ?? refuse('not_found', 'The file does not answer. Its disk may be gone.')
    } catch (error) {
      const isLocked = (error as NodeJS.ErrnoException).code === 'EACCES'
      return refuse(
        'not_found',
        isLocked ? 'You have no permission to read this file' : privacyRefusal(error),
      )
    }
  }

  private async openFile(path: string): Promise<DocPreviewResult> {
    const realPath = await realpath(path)
    if (!isDocument(realPath)) return refuse('not_html')
    const file = await openToRead(realPath)
    try {
      const status = await file.stat()
      if (!status.isFile()) return refuse('not_a_file')
      const { size } = status
      if (size > MAX_DOCUMENT_BYTES) return refuse('too_large')
      if (!documentCharset(await readHead(file))) return refuse('bad_encoding')
      const root = dirname(realPath)
      const document = basename(realPath)
      const host = this.keep({ root, document, sideFiles: !(await isSharedFolder(root, this.home)) })
      return { status: 'ok', url: `${baseOf(host)}${encodeURIComponent(document)}`, size }
    } finally {
      await file.close()
    }
  }

  private keep(document: OpenDocument): string {
    for (const host of this.opened.keys()) {
      if (this.opened.size < TOKENS_KEPT) break
      this.opened.delete(host)
    }
    const host = randomBytes(24).toString('hex')
    this.opened.set(host, document)
    return host
  }

  /** Answers a document's frame. Whatever is wrong, it learns nothing of what lies elsewhere. */
  readonly serve = async ({ address, method }: PageRequest): Promise<PageAnswer> => {
    const [, host = '', encoded = ''] = ADDRESS.exec(address) ?? []
    const opened = this.opened.get(host)
    const path = opened && (await findBeside(opened, encoded))
    const file = path && (await openToRead(path).catch(() => null))
    if (!file) return NOT_FOUND
    try {
      const answer = await this.answerWith(file, path, host, method)
      if (answer.status !== 200 || method === 'HEAD') await file.close()
      return answer
    } catch {
      await file.close()
      return NOT_FOUND
    }
  }

  private async answerWith(
    file: FileHandle,
    path: string,
    host: string,
    method: string,
  ): Promise<PageAnswer> {
    const status = await file.stat()
    const isPage = isDocument(path)
    if (!status.isFile() || status.size > (isPage ? MAX_DOCUMENT_BYTES : MAX_SIDE_FILE_BYTES))
      return NOT_FOUND
    const headers = {
      'Content-Security-Policy': documentPolicy(baseOf(host), ["worker-src 'none'", "manifest-src 'none'"]),
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    }
    if (method === 'HEAD') return { status: 200, headers, body: Buffer.alloc(0) }
    if (!isPage) {
      return {
        status: 200,
        headers: { ...headers, ...sideFileHeaders(path) },
        body: file.createReadStream(),
      }
    }
    const head = await readHead(file)
    const charset = documentCharset(head)
    if (!charset) return NOT_FOUND
    const start = bridgeOffset(head)
    const body = file.createReadStream({ start })
    body.unshift(Buffer.concat([head.subarray(0, start), this.bridge]))
    return { status: 200, headers: { ...headers, 'Content-Type': `text/html; charset=${charset}` }, body }
  }
}

const baseOf = (host: string) => `${DOC_PREVIEW_SCHEME}://${host}/`

const refuse = (reason: DocPreviewRefusal, message = REFUSALS[reason]): DocPreviewResult => ({
  status: 'refused',
  reason,
  message,
})

/** A named pipe would wait for somebody to write into it. */
const openToRead = (path: string) => open(path, constants.O_RDONLY | constants.O_NONBLOCK)

async function readHead(file: FileHandle): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(DOCUMENT_HEAD_BYTES), position: 0 })
  return buffer.subarray(0, bytesRead)
}

/** The file that a frame asks for, without links, if it belongs to the document. */
async function findBeside(
  { root, document, sideFiles }: OpenDocument,
  encoded: string,
): Promise<string | null> {
  const path = documentPath(encoded, document)
  if (!path || (!sideFiles && path !== document)) return null
  const place = join(root, path)
  const real = await inTime(place, () => realpath(place)).catch(() => null)
  if (!real) return null
  const below = relative(root, real)
  return !below.startsWith('..') && isOpenBeside(below, document) ? real : null
}
