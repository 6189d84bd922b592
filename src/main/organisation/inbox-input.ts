/*
 * Turns untrusted values into an inbox request's kind, text and link, or into a message that says
 * what is wrong. It checks them in this order and stops at the first problem.
 */
import { INBOX_KINDS, type InboxRequest } from '../../shared/organisation/inbox'
import { cleanLine } from '../../shared/text/clean-line'

export type InboxInput = Pick<InboxRequest, 'kind' | 'text' | 'url'>

/**
 * Longer text is cut, but a longer address is refused, since a shortened one would lead elsewhere.
 */
const INBOX_TEXT_MAX = 200
const INBOX_URL_MAX = 2000
/** Addresses that would run or show what a sender wrote, instead of opening a page. */
const RESERVED_URL_SCHEMES: readonly string[] = ['javascript:', 'data:', 'vbscript:', 'blob:', 'about:']

/** Checks what somebody outside wants to raise, and cleans it. */
export function checkInboxInput(input: {
  kind?: unknown
  text?: unknown
  url?: unknown
}): { ok: true; input: InboxInput } | { ok: false; message: string } {
  const refuse = (message: string) => ({ ok: false as const, message })
  // Missing and null become `other`. The match is exact, so `Login` is refused.
  const kind = INBOX_KINDS.find(kind => kind === (input.kind ?? 'other'))
  if (!kind) return refuse(`kind must be one of ${INBOX_KINDS.join(', ')}`)
  const text = typeof input.text === 'string' ? cleanLine(input.text, INBOX_TEXT_MAX) : ''
  if (text === '') return refuse('text is required')
  if (input.url === undefined || input.url === null || input.url === '')
    return { ok: true, input: { kind, text } }

  if (typeof input.url !== 'string') return refuse('url must be a string')
  const url = input.url.trim()
  if (url.length > INBOX_URL_MAX) return refuse(`url is limited to ${INBOX_URL_MAX} characters`)
  // Checked first because `new URL` throws on what it can't parse.
  if (!URL.canParse(url)) return refuse('url must be an absolute URL (e.g. https://…)')
  // The parser gives the scheme in lower case with its colon, so `JavaScript:` is caught too.
  const { protocol } = new URL(url)
  if (RESERVED_URL_SCHEMES.includes(protocol)) return refuse(`"${protocol}" links are not allowed`)
  return { ok: true, input: { kind, text, url } }
}
