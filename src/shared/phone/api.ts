import type { SessionRelation } from '../organisation/relations'
import type { SessionRole } from '../records/workspaces'
import type { AppUsage, OstrelAccountList } from '../usage'
import type { PhoneRole } from './state'

/**
 * Where a phone's page asks for what. Those that take a session are followed by "/" and its id, a chat's also by "/" and
 * what to do.
 *
 * Whatever acts may carry a `requestId`, in its JSON or, with a file, in its query. Asked again with the same one, the
 * server gives its first answer and does nothing twice, for ten minutes. With `until`, in milliseconds by the server's clock,
 * it does nothing that comes later.
 */
export const PHONE_API = {
  me: '/api/phone/me',
  pair: '/api/phone/pair',
  sessions: '/api/phone/sessions',
  dock: '/api/phone/dock',
  terminal: '/api/phone/terminal',
  pushSubscribe: '/api/phone/push/subscribe',
  pushUnsubscribe: '/api/phone/push/unsubscribe',
  pushTest: '/api/phone/push/test',
  chat: '/api/phone/chat',
  file: '/api/phone/file',
  fileRaw: '/api/phone/file/raw',
  docOpen: '/api/phone/doc/open',
  feedbackRelay: '/api/phone/feedback/relay',
  feedbackTerminal: '/api/phone/feedback/terminal',
  usage: '/api/phone/usage',
  memo: '/api/phone/memo',
  related: '/api/phone/related',
  rename: '/api/phone/rename',
  end: '/api/phone/end',
  pin: '/api/phone/pin',
  folder: '/api/phone/folder',
} as const

/** What the server's clock shows, in each of its answers. */
export const PHONE_CLOCK_HEADER = 'x-orvane-clock'

/** Why a phone is let in to nothing but the page. */
export type PhoneRefusalReason = 'disabled' | 'funnel' | 'not_local' | 'pairing_required'

/** Who the server takes the phone for, and what its page needs to know from the start. */
export type PhoneMeResponse =
  | { access: 'none'; reason: PhoneRefusalReason }
  | {
      access: 'full'
      role: PhoneRole
      via: 'device' | 'tailscale'
      login?: string
      deviceLabel?: string
      /** Missing while no alerts can be sent. */
      push?: { publicKey: string }
      /** Feedback can be given, and where the service takes it. */
      feedback?: { appVersion: string; endpoint: string }
      quickReplies?: string[]
      quickReplyColors?: Record<string, string>
      /** The person made a list of their own. */
      quickRepliesSet?: true
      pinLastMessage?: true
      foldWork?: false
      otherSessionMessages?: 'hide'
      /** The dock for documents is installed. */
      dock?: true
    }

export type PhonePairingResponse =
  | { status: 'paired'; role: PhoneRole }
  | { status: 'rejected'; reason: 'disabled' | 'no_code' | 'wrong_code' }

/** What relates other sessions to one. */
export interface PhoneRelatedResponse {
  name: string
  below: PhoneRelatedRow[]
  above: PhoneRelatedRow[]
  beside: PhoneRelatedRow[]
  also: PhoneRelatedRow[]
}

export interface PhoneRelatedRow {
  id: string
  name: string
  workspaceName: string
  kind: SessionRelation['kind']
  role?: SessionRole
  /** How many steps the row stands in from the edge. */
  indent: number
}

export interface PhoneUsageResponse {
  app: AppUsage
  /** Null without the account switcher. */
  ostrel: OstrelAccountList | null
}

/** The answer to a piece of a file, as long as others are missing. */
export interface Attaching {
  status: 'attaching'
  /** How much of the file the server has: the next piece begins there. */
  arrived: number
}

/** Sent by the server whenever the conversation or its threads changed; the page reads them again. */
export type PhoneChatEvent = { type: 'changed'; revision: number } | { type: 'threads' }

/** The longest text that a phone types into a terminal at once, in UTF-16 code units. */
export const PHONE_MAX_INPUT_LENGTH = 16_000

/** What takes longer to the Mac isn't typed: something else may be on the screen by then. */
export const PHONE_INPUT_FRESH_MS = 3000

/** What people hear of what they typed into a phone's terminal, whatever kept it from arriving. */
export const NOT_TYPED_MESSAGE = 'Not typed. Look at the terminal, then send it again.'
export const MAY_BE_TYPED_MESSAGE = 'This may have been typed. Look first.'

/** What the server tells a phone's terminal. The snapshot comes first, then all output after it, each once and in order. */
export type PhoneTerminalMessage =
  | { type: 'snapshot'; data: string; cols: number; rows: number; role: PhoneRole; asksSecret: boolean }
  /** Whether the program asks for something that nobody may see has changed. */
  | { type: 'secret'; asksSecret: boolean }
  | { type: 'output'; data: string }
  | { type: 'size'; cols: number; rows: number }
  /** No program runs in the terminal. */
  | { type: 'exit' }
  /** The input with this id was typed, now or before. */
  | { type: 'typed'; requestId: string }
  /** It wasn't typed, or not in full, and won't be. */
  | { type: 'refused'; requestId: string; message: string }
  | {
      type: 'error'
      reason: 'bad_message' | 'resize_not_allowed' | 'view_only' | 'too_large'
      message: string
    }

/** What a phone's terminal tells the server. */
export type PhoneTerminalInput =
  | {
      type: 'input'
      data: string
      requestId: string
      /** Enter follows, unless something else would take it by then. */
      enter?: true
      /** As with requests: `PHONE_INPUT_FRESH_MS` after it was typed. */
      until: number | undefined
      /** What the phone's screen showed, as `screenMarks`: nobody else gets the keys. */
      seen: number[]
    }
  /** Whether a line was typed. If not, it never will be. */
  | { type: 'ask'; requestId: string }
  /** Turns the mouse's wheel by so many rows, for a program that has a history of its own. */
  | { type: 'wheel'; rows: number; requestId: string }

/** Why the server closed a socket. */
export const PHONE_CLOSE_CODES = { ended: 1000, revoked: 4401, tooSlow: 4408 } as const
