/** What the frame of a document may do. Without modal dialogs: they would lie over the page and take its keys. */
export const DOCUMENT_SANDBOX = 'allow-scripts allow-forms'

export type DocPreviewRefusal = 'not_found' | 'not_html' | 'too_large' | 'not_a_file' | 'bad_encoding'

export type DocPreviewResult =
  | {
      status: 'ok'
      /** The frame's address. It belongs to this opening alone. */
      url: string
      size: number
    }
  | { status: 'refused'; reason: DocPreviewRefusal; message: string }

export const DOC_PREVIEW_MESSAGE = 'orva-doc-preview'

/** What a document in a window tells the page around it. Any script in it can say the same. */
export type DocPreviewMessage = { type: typeof DOC_PREVIEW_MESSAGE } & (
  | {
      /** Whether the person has written something that no copy has taken along. */
      dirty: boolean
    }
  /** A link to another document, from the folder of the first. */
  | { open: string }
)

/** A window, as far as it knows the frames in its page. */
interface Frames {
  readonly length: number
  readonly [index: number]: unknown
}

/**
 * Whether a page should read a message at all, since that alone can take seconds: from itself, or from a frame that it shows now.
 * One that was taken away may have sent thousands.
 */
export function isWorthReading(source: unknown, page: Frames): boolean {
  return source === page || Array.from(page, frame => frame).includes(source)
}
