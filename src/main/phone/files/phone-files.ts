/*
 * Answers what phones ask about files, with a preview as JSON or with the raw bytes. A request
 * first finds the source that names the file, then opens it through `openGrantedFile`, and then
 * describes or streams it. Steps that can refuse give a reason as a string, which `refuse` turns
 * into a status and a message. An open file holds a handle, so the ways out that don't stream it
 * close it here. Opening documents builds on the same source look-up, opening and reading.
 */
import type { FileHandle } from 'node:fs/promises'
import { realpath } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import type { MaskedLines } from '../../../shared/mask-secrets'
import { PHONE_API } from '../../../shared/phone/api'
import {
  PHONE_IMAGE_PREVIEW_BYTES,
  PHONE_MAX_DOWNLOAD_BYTES,
  PHONE_TEXT_PREVIEW_BYTES,
  type PhoneFileInfo,
  type PhoneFileRefusal,
  type PhoneFileRefusalReason,
} from '../../../shared/phone/files'
import { COMPUTER_WORD } from '../../computer-word'
import type { MentionedPaths } from '../../conversation/files/session-files'
import { decodeText } from '../../disk/text-bytes'
import { failure, header, REVOKED_MESSAGE, type Reply } from '../server/exchange'
import type { Held } from '../server/held'
import type { PhoneRequest } from '../server/phone-request'
import { type FileSource, grantsOf, type OpenedFile, openGrantedFile } from './open-file'
import { isInside, type ProtectedPlaces } from './protected-places'
import { streamFile } from './stream-file'

/**
 * Typed by reason, so a new reason doesn't compile until it has a status and a message here.
 */
const REFUSALS: Readonly<Record<PhoneFileRefusalReason, readonly [status: number, message: string]>> = {
  bad_path: [400, `This is not a path on the ${COMPUTER_WORD}.`],
  revoked: [401, REVOKED_MESSAGE],
  view_only: [403, 'This device can only watch. Pair it again with "Can type" to open files.'],
  cross_site: [403, 'Only the phone page can read files.'],
  not_mentioned: [403, 'Not named in this chat'],
  outside_roots: [403, 'Outside the home folder and this session’s folder'],
  protected: [403, `Protected: keys and .env files stay on the ${COMPUTER_WORD}`],
  unreadable: [403, `The ${COMPUTER_WORD} would not let the app read this file`],
  unknown_session: [404, `That session is gone from the ${COMPUTER_WORD}.`],
  not_found: [404, `Not on the ${COMPUTER_WORD}`],
  not_a_file: [404, 'Not a file'],
  too_large: [413, 'Larger than the 500 MB a phone can download'],
}
/** What the person's session log tells of. */
const NOTED_REFUSALS: readonly PhoneFileRefusalReason[] = ['protected', 'outside_roots', 'not_mentioned']

/**
 * Raw files come from the app's own address, where an SVG opened by itself could run scripts. The
 * sandbox and `default-src 'none'` prevent that, while inline styles still work.
 */
const RAW_CSP = "sandbox; default-src 'none'; style-src 'unsafe-inline'"

export interface PhoneFileDependencies {
  roots: readonly string[]
  protectedPlaces: ProtectedPlaces
  sessionExists(id: string): boolean
  mentionedPaths(sessionId: string): Promise<MentionedPaths>
  recentMentionedPaths(sessionId: string): Promise<MentionedPaths>
  /** A document of the dock, by its key there. */
  dockFile(key: string): { path: string; sessionId?: string | undefined } | null
  attachmentRoot(): string
  maskLines(lines: readonly string[]): Promise<MaskedLines>
  /** Notes in a session's log what a phone did with files. */
  record(sessionId: string, detail: string): void
  downloads: Held
}

/** Where a request says that a file was named. */
export interface FoundSource extends FileSource {
  sessionId?: string | undefined
}

/** The files that phones may read: those that a chat names or the dock holds, and no secrets. */
export class PhoneFiles {
  constructor(private readonly deps: PhoneFileDependencies) {}

  /** Null when it has sent the file itself. */
  async answer(asked: PhoneRequest): Promise<Reply | null> {
    const { request, path, query, access, stillAllowed } = asked
    if (request.method !== 'GET') return failure(405, 'method')
    // Role and origin are checked before the source, so whoever is refused here learns nothing of
    // sessions or files.
    if (access.role !== 'drive') return refuse('view_only')
    if (!isFromPage(request)) return refuse('cross_site')
    const source = await this.findSource(query.get('dock'), query.get('session'), query.get('path'))
    if (typeof source === 'string') return refuse(source)
    const file = await this.open(source, asked)
    if (typeof file === 'string') {
      if (NOTED_REFUSALS.includes(file)) this.record(source, `file refused (${file})`)
      return refuse(file)
    }
    // Access may have been withdrawn while the file was being found and opened. The `finally`
    // below doesn't cover these two returns, so each closes the handle itself.
    if (!stillAllowed()) {
      await file.handle.close()
      return refuse('revoked')
    }
    if (file.size > PHONE_MAX_DOWNLOAD_BYTES) {
      await file.handle.close()
      return refuse('too_large')
    }
    // Stays outside the `try`, whose `finally` would close the handle while `serve` still streams
    // from it.
    if (path === PHONE_API.fileRaw) return this.serve(source, file, asked)
    try {
      const info = await this.describe(file, query)
      // Reading and masking take time, so access is checked once more before the content goes out.
      if (!stillAllowed()) return refuse('revoked')
      this.record(source, `file opened (${info.kind}, ${sizeWords(file.size)})`)
      return { status: 200, body: info }
    } finally {
      await file.handle.close()
    }
  }

  /** A picture that came with a message, as a data URL. */
  async attachmentImage(sessionId: string, path: string, asked: PhoneRequest): Promise<string | null> {
    const { mentionedPaths, recentMentionedPaths, attachmentRoot } = this.deps
    if (asked.access.role !== 'drive') return null
    const root = await realpath(attachmentRoot()).catch(() => null)
    const recent = { path, ...sourceOf(await recentMentionedPaths(sessionId)) }
    // The full list of mentions is asked for only if the recent ones don't name the path.
    const source = recent.grants(path) ? recent : { path, ...sourceOf(await mentionedPaths(sessionId)) }
    const file = await this.open(source, asked, attachmentRoot())
    if (typeof file === 'string') return null
    const { handle, kind, mime, size, realPath } = file
    try {
      const isPicture = kind === 'image' && size > 0 && size <= PHONE_IMAGE_PREVIEW_BYTES
      // `open` also accepts a named picture from elsewhere in the roots. This narrows it to what
      // really lies below the attachment folder, links followed.
      if (!isPicture || !root || realPath === root || !isInside(realPath, root)) return null
      const bytes = await readStart(handle, size)
      // A file that has shrunk since it was opened gives fewer bytes than `size`, and a cut-off
      // picture isn't sent.
      return bytes.length === size ? `data:${mime};base64,${bytes.toString('base64')}` : null
    } finally {
      await handle.close()
    }
  }

  /**
   * The arguments come straight from a query or a JSON body, hence `unknown`. A dock key wins over
   * a session and path. Whether the path was named isn't decided here: `grants` goes along, and
   * `openGrantedFile` asks it.
   */
  async findSource(
    dockKey: unknown,
    sessionId: unknown,
    path: unknown,
  ): Promise<FoundSource | 'not_found' | 'unknown_session'> {
    const { dockFile, sessionExists, mentionedPaths, recentMentionedPaths } = this.deps
    if (typeof dockKey === 'string') {
      const file = dockFile(dockKey)
      if (!file) return 'not_found'
      // A dock file outlives its session. Without one it has no `cwd`, so it opens only below the
      // general roots, and `record` has no log to write to.
      const isThere = file.sessionId !== undefined && sessionExists(file.sessionId)
      const session = isThere
        ? { sessionId: file.sessionId, cwd: (await recentMentionedPaths(file.sessionId!)).cwd }
        : {}
      return { path: file.path, grants: grantsOf([file.path]), ...session }
    }
    if (typeof sessionId !== 'string' || !sessionExists(sessionId)) return 'unknown_session'
    return {
      path: typeof path === 'string' ? path : '',
      sessionId,
      ...sourceOf(await mentionedPaths(sessionId)),
    }
  }

  /**
   * Whoever calls this closes the handle of the file it gives. A string is the reason for a
   * refusal.
   */
  open(
    source: FileSource,
    { access, request }: Pick<PhoneRequest, 'access' | 'request'>,
    openFolder?: string,
  ) {
    const { roots, protectedPlaces } = this.deps
    return openGrantedFile(source, {
      role: access.role,
      isFromPage: isFromPage(request),
      roots,
      protectedPlaces,
      openFolder,
    })
  }

  record({ sessionId }: FoundSource, detail: string): void {
    if (sessionId !== undefined) this.deps.record(sessionId, detail)
  }

  private async describe(file: OpenedFile, query: URLSearchParams): Promise<PhoneFileInfo> {
    const { handle, name, size, modifiedAt, mime, kind, extension, why = 'type' } = file
    const rawUrl = `${PHONE_API.fileRaw}?${query}`
    const facts = { status: 'ok', name, size, modifiedAt, mime, rawUrl } as const
    if (kind === 'download') return { ...facts, kind, why }
    const limit = kind === 'image' ? PHONE_IMAGE_PREVIEW_BYTES : PHONE_TEXT_PREVIEW_BYTES
    // Too large to preview still leaves the download: the phone gets the facts and `rawUrl`, but
    // no content.
    if (size > limit) return { ...facts, kind: 'download', why: 'too_large_to_preview' }
    if (kind === 'image') return { ...facts, kind }
    // HTML gets here as well as text, so its preview is the source and not the drawn page.
    const text = decodeText(await readStart(handle, size))
    const { lines, masked } = await this.deps.maskLines(text.split('\n'))
    return { ...facts, kind, content: lines.join('\n'), maskedValues: masked, language: extension || null }
  }

  private async serve(source: FoundSource, file: OpenedFile, asked: PhoneRequest): Promise<null> {
    const { response, query, owner } = asked
    const { kind, mime, name, size } = file
    const isDownload = query.get('download') === '1'
    if (isDownload) this.record(source, `file downloaded (${kind}, ${sizeWords(size)})`)
    // Pictures show in place unless `download=1` is asked for; the rest are saved as files. HTML
    // also loses its type, so that a browser doesn't draw it at the app's address.
    response.writeHead(200, {
      'Content-Security-Policy': RAW_CSP,
      'Cross-Origin-Resource-Policy': 'same-origin',
      'Cache-Control': 'no-store',
      'Content-Type': kind === 'html' ? 'application/octet-stream' : mime,
      'Content-Disposition': kind === 'image' && !isDownload ? 'inline' : attachmentName(name),
      'Content-Length': size,
    })
    // Ends at the size that Content-Length has promised, even if the file has grown since.
    await streamFile(file.handle, { end: size }, response, stop => this.deps.downloads.add(owner, stop))
    return null
  }
}

const sourceOf = ({ paths, cwd }: MentionedPaths): Pick<FileSource, 'cwd' | 'grants'> => ({
  cwd,
  grants: grantsOf(paths),
})

export const refuse = (reason: PhoneFileRefusalReason): Reply => {
  const [status, message] = REFUSALS[reason]
  return { status, body: { status: 'refused', reason, message } satisfies PhoneFileRefusal }
}

/** What other sites have a browser ask for, it says. */
export function isFromPage(request: IncomingMessage): boolean {
  // Browsers set this header themselves, and scripts can't change it. `none` means that no site
  // caused the request, such as a typed address, and a missing header counts the same.
  // `cross-site` and `same-site` are refused.
  return ['same-origin', 'none'].includes(header(request, 'sec-fetch-site') ?? 'none')
}

/**
 * A single read may give fewer bytes than asked for, so this goes on until `length` or the end of
 * the file. Asked for 100 bytes of a file that has 60, it returns 60, so callers that need them
 * all compare the length. Explicit positions make it start at the first byte whatever was read
 * before.
 */
export async function readStart(handle: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  let end = 0
  while (end < length) {
    const { bytesRead } = await handle.read(bytes, end, length - end, end)
    if (bytesRead === 0) break
    end += bytesRead
  }
  return bytes.subarray(0, end)
}

export function sizeWords(bytes: number): string {
  const mebibyte = 1024 * 1024
  // Kilobytes are rounded up, so a file of 1 byte shows as `1 KB` and not as empty. 1,572,864
  // bytes show as `1.5 MB`.
  return bytes < mebibyte ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / mebibyte).toFixed(1)} MB`
}

function attachmentName(name: string): string {
  // `encodeURIComponent` leaves these four characters alone, but this form of the header doesn't
  // allow them bare. `a(1).txt` becomes `a%281%29.txt`.
  const encoded = encodeURIComponent(name).replace(
    /['()*]/g,
    mark => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  )
  return `attachment; filename*=UTF-8''${encoded}`
}
