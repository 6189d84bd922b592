/*
 * Opens HTML documents for preview and answers the requests that their frames make. Opening
 * resolves links, checks name, kind, size and encoding, and registers the folder under a random
 * host that becomes part of the address. Serving finds the folder by that host and asks the rules
 * given in the constructor again for each request, as files may change in between. Errors on the
 * way to opening come back as refusals with a message for the person.
 */
import { realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute } from 'node:path'
import { privacyRefusal } from '../../platform/privacy-refusal'
import type { DocPreviewRefusal, DocPreviewResult } from '../../shared/documents'
import { inTime } from '../disk/in-time'
import {
  isDocument,
  isOpenBeside,
  isSharedFolder,
  MAX_DOCUMENT_BYTES,
  MAX_SIDE_FILE_BYTES,
  sideFileHeaders,
} from './document-files'
import { documentCharset } from './document-head'
import { documentPolicy } from './document-policy'
import { FrameFolders, openToRead, readHead } from './frame-folders'

export const DOC_PREVIEW_SCHEME = 'orvane-doc'

const REFUSALS: Readonly<Record<DocPreviewRefusal, string>> = {
  not_found: 'File not found',
  not_html: 'Not an HTML document',
  too_large: 'Larger than the 64 MB the preview draws. Open it in the browser.',
  not_a_file: 'Not a file',
  bad_encoding: 'This page is not in an encoding the preview reads. Open it in the browser.',
}

interface OpenDocument {
  /** The folder that holds it, without links. */
  root: string
  /**
   * Its name within the root, without a folder: "a b.html" for reports/a b.html.
   */
  document: string
  /** The files beside it are open, too. */
  sideFiles: boolean
}

/** Pages that agents wrote, drawn in the windows: with what lies beside them, and with nothing else. */
export class DocumentPreviews {
  private readonly folders: FrameFolders<OpenDocument>

  constructor(
    private readonly home: string,
    bridge: string,
  ) {
    this.folders = new FrameFolders({
      scheme: DOC_PREVIEW_SCHEME,
      bridge,
      // Asked twice for a request: with the path as asked for, and with the real one after links
      // are resolved. Without side files only the document's own name passes, and the rules of
      // isOpenBeside hold in both cases.
      isOpen: (path, { document, sideFiles }) =>
        (sideFiles || path === document) && isOpenBeside(path, document),
      // The larger limit goes by the name, so it holds for other HTML pages in the folder, too.
      maxBytes: path => (isDocument(path) ? MAX_DOCUMENT_BYTES : MAX_SIDE_FILE_BYTES),
      charsetOf: documentCharset,
      headersOf: path => sideFileHeaders(path),
      // No network origins are passed, so connect-src is 'none' and images come only from data:,
      // blob: and the base address.
      policy: base => documentPolicy(base, ["worker-src 'none'", "manifest-src 'none'"]),
    })
  }

  /**
   * The function is bound to the folders already, so callers can pass it on by itself.
   */
  get serve() {
    return this.folders.serve
  }

  async open(path: unknown): Promise<DocPreviewResult> {
    // A relative path would depend on the working directory of the process, so it counts as not
    // found.
    if (typeof path !== 'string' || !isAbsolute(path)) return refuse('not_found')
    try {
      // No result from inTime is taken to mean that the disk does not answer.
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
    // Links go first, so that the name and the folder are those of the target: a link page.html to
    // notes.txt is refused, and side files come from where the target lies.
    const realPath = await realpath(path)
    if (!isDocument(realPath)) return refuse('not_html')
    const file = await openToRead(realPath)
    try {
      // Asks the open handle, not the path, so that kind, size and beginning belong to the same
      // file even if the path is replaced meanwhile.
      const status = await file.stat()
      if (!status.isFile()) return refuse('not_a_file')
      const { size } = status
      if (size > MAX_DOCUMENT_BYTES) return refuse('too_large')
      if (!documentCharset(await readHead(file))) return refuse('bad_encoding')
      const root = dirname(realPath)
      const document = basename(realPath)
      const sideFiles = !(await isSharedFolder(root, this.home))
      return { status: 'ok', url: this.folders.open({ root, document, sideFiles }, document), size }
    } finally {
      // The handle was for the checks only; each request opens the file anew.
      await file.close()
    }
  }
}

const refuse = (reason: DocPreviewRefusal, message = REFUSALS[reason]): DocPreviewResult => ({
  status: 'refused',
  reason,
  message,
})
