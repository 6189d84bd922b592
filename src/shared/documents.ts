/** What the frame of a document may do. Without modal dialogs: they would lie over the page and take its keys. */
export const DOCUMENT_SANDBOX = 'allow-scripts allow-forms'

/**
 * What browsers let every frame do unless it is forbidden by name, and pages from others have no use for. With the first, they would
 * open a window above all programs, signed with our name.
 */
export const FRAME_DENIALS = [
  'picture-in-picture',
  'gamepad',
  'storage-access',
  'deferred-fetch-minimal',
  'browsing-topics',
  'interest-cohort',
  'private-state-token-issuance',
  'private-state-token-redemption',
]
  .map(feature => `${feature} 'none'`)
  .join('; ')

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

/** Has our script in a document read it anew, where the person is in it. */
export const DOC_RELOAD_MESSAGE = 'orva-doc-reload'

/** What a document in a window tells the page around it. Any script in it can say the same. */
export type DocPreviewMessage = { type: typeof DOC_PREVIEW_MESSAGE } & (
  | {
      /** Whether the person has written something that no copy has taken along. */
      dirty: boolean
    }
  /** A link to another document, from the folder of the first. */
  | { open: string }
)

/**
 * With one long message, a page in a frame could keep the one around it busy for a minute. So what it posts there stays unread,
 * and our script in it is given a port for all that it says, of which the page never gets hold.
 */
export const FRAME_PORT_MESSAGE = 'orvane-frame-port'
/** Of what our script says at once, in UTF-16 code units of its JSON text. */
export const MAX_FRAME_TEXT = 8 * 1024 * 1024

/**
 * Fired on a window before anybody else hears of a message from a frame, with the unread message as its detail. Whoever shows
 * that frame prevents the default, and then nobody else does.
 */
export const FRAME_MESSAGE_EVENT = 'orvane:frame-message'

interface PageWithFrames<News> {
  readonly length: number
  readonly [index: number]: unknown
  dispatchEvent(news: News): boolean
}

/**
 * Whether a page's own code may hear of a message: one of its own, or of a frame that nobody has claimed on the `news` of it. A
 * frame that was taken away may have sent thousands before.
 */
export const mayHear = <News>(page: PageWithFrames<News>, source: unknown, news: News): boolean =>
  source === page || (page.dispatchEvent(news) && Array.from(page, frame => frame).includes(source))
