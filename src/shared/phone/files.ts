/** The largest text that a phone shows. */
export const PHONE_TEXT_PREVIEW_BYTES = 500_000
/** The largest picture that a phone shows, and the largest file that a document has beside it. */
export const PHONE_IMAGE_PREVIEW_BYTES = 10_000_000
export const PHONE_MAX_DOWNLOAD_BYTES = 500 * 1024 * 1024

interface FileFacts {
  status: 'ok'
  name: string
  size: number
  /** ISO 8601. */
  modifiedAt: string
  mime: string
  /** Where the file itself is read; with "&download=1" it is saved. */
  rawUrl: string
}

export type PhoneFileInfo =
  | (FileFacts & { kind: 'image' })
  /** Why it can only be saved. */
  | (FileFacts & { kind: 'download'; why: 'type' | 'binary' | 'too_large_to_preview' })
  | (FileFacts & {
      kind: 'text' | 'html'
      content: string
      /** How many secrets were taken out of the content. */
      maskedValues: number
      /** The file's extension. */
      language: string | null
    })

export type PhoneFileRefusalReason =
  | 'bad_path'
  | 'revoked'
  | 'view_only'
  | 'cross_site'
  | 'not_mentioned'
  | 'outside_roots'
  | 'protected'
  | 'unreadable'
  | 'unknown_session'
  | 'not_found'
  | 'not_a_file'
  | 'too_large'

/** Also the answer for a document that isn't opened. */
export interface PhoneFileRefusal {
  status: 'refused'
  reason: PhoneFileRefusalReason | 'not_html'
  /** One sentence for the person. */
  message: string
}
