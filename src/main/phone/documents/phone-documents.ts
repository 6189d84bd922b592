/*
 * Opens HTML pages from this computer on a phone, in a frame that may also load files from the
 * page's folder. `open` checks the request, inspects the file and mints a token, then returns an
 * address that holds it. `serve` later answers requests under that address, where the token alone
 * tells which document is meant. The two share the token store, so a frame works just as long as
 * its token does. Both ask whether the device is still allowed, since that can change between the
 * steps.
 */
import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { basename, dirname, join, relative } from 'node:path'
import type { AgentKind } from '../../../shared/agents'
import { PHONE_API } from '../../../shared/phone/api'
import { PHONE_DOC_PREFIX, type PhoneDocOpened } from '../../../shared/phone/documents'
import type { PhoneFileRefusal } from '../../../shared/phone/files'
import { COMPUTER_WORD } from '../../computer-word'
import type { JsonRecord } from '../../disk/json-record'
import {
  documentPath,
  isDocument,
  isOpenBeside,
  isSharedFolder,
  MAX_DOCUMENT_BYTES,
  MAX_SIDE_FILE_BYTES,
  sideFileHeaders,
} from '../../documents/document-files'
import {
  bridgeOffset,
  DOCUMENT_HEAD_BYTES,
  documentCharset,
  documentTitle,
} from '../../documents/document-head'
import { documentPolicy } from '../../documents/document-policy'
import type { FullAccess } from '../access/access'
import { isLoopbackAddress } from '../access/addresses'
import { type OpenedFile, openGrantedFile } from '../files/open-file'
import { type FoundSource, type PhoneFiles, readStart, refuse, sizeWords } from '../files/phone-files'
import { isInside, type ProtectedPlaces } from '../files/protected-places'
import { streamFile } from '../files/stream-file'
import { failure, header, NOT_FOUND, type Reply, send } from '../server/exchange'
import type { Held } from '../server/held'
import type { PhoneRequest } from '../server/phone-request'
import { isFromInternet } from '../server/visitors'
import { type DocToken, PhoneDocTokens } from './doc-tokens'

/**
 * Splits `/doc/abc/img/a.png` into the token `abc` and the still encoded rest `img/a.png`. An
 * address without a rest doesn't match.
 */
const FRAME_PATH = /^\/doc\/([\w-]+)\/(.+)$/s
/**
 * Reasons that need other words for documents than for files. What isn't listed here gets its
 * answer from `refuse`.
 */
const OWN_REFUSALS: Readonly<Record<string, readonly [status: number, message: string]>> = {
  view_only: [403, 'This device can only watch. Pair it again with "Can type" to open documents.'],
  cross_site: [403, 'Only the phone page can open documents.'],
  too_large: [413, `Larger than the 64 MB a phone opens. Open it on the ${COMPUTER_WORD}.`],
  not_html: [415, 'Not an HTML document'],
}

interface DocumentDependencies {
  home: string
  roots: readonly string[]
  protectedPlaces: ProtectedPlaces
  files: PhoneFiles
  findSession(id: string): { name: string; agent: AgentKind | null } | null
  stillAllowed(access: FullAccess): boolean
  downloads: Held
  /** Runs in each document before its own scripts. */
  bridge: string
}

/** Pages that agents wrote, drawn on a phone as on this computer: with what lies beside them, and with nothing else. */
export class PhoneDocuments {
  readonly tokens = new PhoneDocTokens()
  private readonly bridge: Buffer

  constructor(private readonly deps: DocumentDependencies) {
    // Latin-1 writes one byte for each character and cuts off what lies above U+00FF, so only a
    // plain ASCII script reads the same in UTF-8 and Latin-1 pages.
    this.bridge = Buffer.from(`<script>${deps.bridge}</script>`, 'latin1')
  }

  /**
   * Each step gives its result or a reason as a string, and a string ends the request as a
   * refusal. The role comes first, so a device that can only watch doesn't learn which sessions
   * exist.
   */
  async open(asked: PhoneRequest, { dock, session, path }: JsonRecord): Promise<Reply> {
    const { files } = this.deps
    if (asked.access.role !== 'drive') return refuseDocument('view_only')
    const source = await files.findSource(dock, session, path)
    if (typeof source === 'string') return refuseDocument(source)
    const file = await files.open(source, asked)
    if (typeof file === 'string') {
      if (['protected', 'outside_roots', 'not_mentioned'].includes(file)) {
        files.record(source, `document refused (${file})`)
      }
      return refuseDocument(file)
    }
    try {
      const opened = await this.describe(file, source, asked, { dock, session, path })
      if (typeof opened === 'string') return refuseDocument(opened)
      files.record(source, `document opened (html, ${sizeWords(file.size)})`)
      return { status: 200, body: opened }
    } finally {
      // Runs after refusals and errors, too. The token keeps no handle: `serve` opens the file
      // anew.
      await file.handle.close()
    }
  }

  /** Whether the address of a frame belongs to an open document. */
  isOpen(path: string): boolean {
    // Asking counts as a use: it restarts the token's 30 minutes, or drops a token that has run
    // out.
    return this.tokens.use(FRAME_PATH.exec(path)?.[1] ?? '') !== null
  }

  /** Answers the frame of an open document. Whatever is wrong, it learns nothing of what lies elsewhere. */
  async serve(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    // These three checks come before the token is looked up, so a request that they turn away
    // doesn't prolong it.
    if (request.method !== 'GET' && request.method !== 'HEAD') return send(response, failure(405, 'method'))
    if (isFromInternet(request)) return send(response, failure(403, 'funnel'))
    if (!isLoopbackAddress(request.socket.remoteAddress)) return send(response, failure(403, 'not_local'))
    const [, token = '', encoded = ''] = FRAME_PATH.exec(path) ?? []
    // From here on each refusal is the same NOT_FOUND, whether the token has run out, the path
    // leads elsewhere or the file is too large.
    const opened = this.tokens.use(token)
    const file = opened && (await this.fileOf(opened, encoded))
    if (!file) return send(response, NOT_FOUND)

    const isPage = isDocument(file.realPath)
    // A failed read leaves no charset, so the check below refuses the page and closes the handle.
    // Without the catch the error would skip that close.
    const head = isPage ? await readHead(file).catch(() => null) : null
    const charset = head && documentCharset(head)
    const limit = isPage ? MAX_DOCUMENT_BYTES : MAX_SIDE_FILE_BYTES
    if (file.size > limit || (isPage && !charset) || !this.deps.stillAllowed(opened.access)) {
      await file.handle.close()
      return send(response, NOT_FOUND)
    }
    // A page goes out as its head up to `start`, then the bridge, then the file from `start` on.
    // With 5000 bytes, `start` 120 and a bridge of 300, `before` has 420 bytes and the length is
    // 420 + 5000 - 120 = 5300. Side files go out whole.
    const start = head ? bridgeOffset(head) : 0
    const before = head ? Buffer.concat([head.subarray(0, start), this.bridge]) : Buffer.alloc(0)
    response.writeHead(200, {
      'Content-Security-Policy': policyFor(request, token),
      'Cache-Control': 'no-store',
      ...(charset ? { 'Content-Type': `text/html; charset=${charset}` } : sideFileHeaders(file.realPath)),
      'Content-Length': before.length + file.size - start,
    })
    await streamFile(file.handle, { before, start, end: file.size }, response, stop =>
      this.deps.downloads.add(opened.owner, stop),
    )
  }

  /**
   * Works from the real path: when a link leads to a page, the folder where the page really lies
   * becomes the root for its side files.
   */
  private async describe(
    file: OpenedFile,
    source: FoundSource,
    { access, owner, stillAllowed }: PhoneRequest,
    asked: JsonRecord,
  ): Promise<PhoneDocOpened | 'not_html' | 'too_large' | 'revoked'> {
    const { home, findSession } = this.deps
    const { realPath, size, modifiedAt, name } = file
    if (!isDocument(realPath)) return 'not_html'
    if (size > MAX_DOCUMENT_BYTES) return 'too_large'
    const head = await readHead(file)
    if (!documentCharset(head)) return 'not_html'
    const root = dirname(realPath)
    const document = basename(realPath)
    // In a shared folder the token opens the page alone, and `fileOf` turns down any other name.
    const sideFiles = !(await isSharedFolder(root, home))
    // The root has no links in it, so home needs the same form before `displayFolder` can compare
    // the two.
    const realHome = await realpath(home).catch(() => home)
    // No await stands between this check and `mint`, so access that was withdrawn during the reads
    // above can't end in a new token.
    if (!stillAllowed()) return 'revoked'

    const { token } = this.tokens.mint({ root, document, sideFiles, access, owner, cwd: source.cwd })
    const session = source.sessionId === undefined ? null : findSession(source.sessionId)
    const { dock, session: sessionId, path } = asked
    // Names the file the way the request did, so that `findSource` finds the same source again. A
    // dock key wins over a session in both places.
    const query = new URLSearchParams(
      typeof dock === 'string' ? { dock } : { session: String(sessionId), path: String(path) },
    )
    // The store key comes from the folder alone, so pages in one folder share it. Normalizing
    // first gives one key for both Unicode spellings of an é.
    return {
      status: 'ok',
      url: `${PHONE_DOC_PREFIX}${token}/${encodeURIComponent(document)}`,
      title: documentTitle(head) ?? name,
      displayRoot: displayFolder(root, realHome),
      rel: document.normalize(),
      size,
      modifiedAt,
      storeKey: createHash('sha256').update(root.normalize()).digest('hex').slice(0, 32),
      target: session?.agent ? { id: source.sessionId!, name: session.name, agent: session.agent } : null,
      rawUrl: `${PHONE_API.fileRaw}?${query}`,
    }
  }

  /** The file that a frame asks for, if it belongs to the document. */
  private async fileOf(opened: DocToken, encoded: string): Promise<OpenedFile | null> {
    const { roots, protectedPlaces, stillAllowed } = this.deps
    const { root, document, sideFiles, access, cwd } = opened
    const path = documentPath(encoded, document)
    if (!path || !stillAllowed(access) || (!sideFiles && path !== document)) return null
    // `mint` took place after the chat or dock had granted the page, so names aren't asked about
    // again. Roots and protected places still count.
    const source = { path: join(root, path), cwd, grants: () => true }
    // The address is the proof that the phone's page asks.
    const gate = { role: access.role, isFromPage: true, roots, protectedPlaces }
    const file = await openGrantedFile(source, gate)
    if (typeof file === 'string') return null
    // Looks again once links are followed. With the root `/a/docs`, a link `img.png` that leads to
    // `/a/other/x.png` may pass the gate but isn't inside the root.
    const isBeside = isInside(file.realPath, root) && isOpenBeside(relative(root, file.realPath), document)
    if (isBeside) return file
    await file.handle.close()
    return null
  }
}

const readHead = ({ handle, size }: OpenedFile) => readStart(handle, Math.min(size, DOCUMENT_HEAD_BYTES))

/**
 * The cast holds only while each reason that the shared table lacks has an entry in OWN_REFUSALS.
 * Otherwise `refuse` would find nothing to unpack and throw.
 */
function refuseDocument(reason: PhoneFileRefusal['reason']): Reply {
  const own = OWN_REFUSALS[reason]
  if (!own) return refuse(reason as Parameters<typeof refuse>[0])
  const [status, message] = own
  return { status, body: { status: 'refused', reason, message } satisfies PhoneFileRefusal }
}

function policyFor(request: IncomingMessage, token: string): string {
  // A request that came through a TLS proxy arrives here as plain HTTP, so the scheme is taken
  // from the forwarded header.
  const scheme = header(request, 'x-forwarded-proto') === 'https' ? 'https' : 'http'
  const base = `${scheme}://${request.headers.host}${PHONE_DOC_PREFIX}${token}/`
  return documentPolicy(base, ["frame-ancestors 'self'"])
}

function displayFolder(folder: string, home: string): string {
  // With the home `/home/me`, `/home/me/docs` becomes `~/docs`, while `/home/me2` stays as it is
  // because of the slash in the test.
  const shown = folder === home || folder.startsWith(`${home}/`) ? `~${folder.slice(home.length)}` : folder
  return shown.normalize()
}
