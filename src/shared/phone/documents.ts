import type { AgentKind } from '../agents'

/** Documents are read below it, each under a token of its own. */
export const PHONE_DOC_PREFIX = '/doc/'
/** The longest comment on a document, in UTF-16 code units. */
export const PHONE_MAX_COMMENT_CHARS = 50_000
/** The largest state of one page that a phone keeps, in UTF-8 bytes. */
export const PHONE_MAX_DOC_STORE_BYTES = 256 * 1024

/** What to open: a file that a chat names, or a row of the dock. */
export type PhoneDocRequest = { session: string; path: string } | { dock: string }

export interface PhoneDocOpened {
  status: 'ok'
  /** The frame's address, which ends half an hour after its last use. */
  url: string
  title: string
  /** The document's folder as people write it. */
  displayRoot: string
  /** The document's name in that folder. */
  rel: string
  size: number
  /** ISO 8601. */
  modifiedAt: string
  /** Equal for all documents of the folder, at every opening. */
  storeKey: string
  /** The session that comments go to. */
  target: { id: string; name: string; agent: AgentKind } | null
  /** Where the file itself is read. */
  rawUrl: string
}

/** What a document's frame tells the page around it. */
export type PhoneDocMessage =
  | {
      type: 'doc-ready'
      title: string
      /** The page below the document's folder. */
      path: string
      /** It came with what the phone had kept. */
      seeded: boolean
      hash: string
    }
  /** The JSON text of all that the page keeps. */
  | { type: 'doc-store'; value: string }
  /** The person wants to give a text to the agent. */
  | { type: 'doc-comment'; text: string; via: 'clipboard' | 'execCommand' | 'download' }
  | { type: 'doc-link'; url: string }
  | { type: 'doc-open'; path: string }
  /** How many pictures and other files didn't load so far. */
  | { type: 'doc-missing'; count: number }
