import { PHONE_MAX_COMMENT_CHARS, type PhoneDocMessage } from '../../../../shared/phone/documents'

/** Titles, paths and addresses are no longer, in UTF-16 code units. */
const MAX_LINE = 4096
const MAX_TEXT = 4 * PHONE_MAX_COMMENT_CHARS
const VIAS = ['clipboard', 'execCommand', 'download'] as const

const isLine = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_LINE

/** Only the document's own frame speaks here. Sandboxed, it has no origin. */
export const fromDocFrame = (source: unknown, origin: string, frameWindow: unknown) =>
  source !== null && source === frameWindow && origin === 'null'

/** What a document says, as far as it makes sense. Whoever wrote the document may say anything. */
export function parseDocMessage(data: unknown): PhoneDocMessage | null {
  const message = (typeof data === 'object' && data !== null ? data : {}) as Record<string, unknown>
  const { type, title, path, value, text, url, count } = message
  switch (type) {
    case 'doc-ready': {
      const hash = isLine(message['hash']) ? message['hash'] : ''
      const seeded = message['seeded'] === true
      return isLine(title) && isLine(path) ? { type, title, path, seeded, hash } : null
    }
    case 'doc-store':
      return typeof value === 'string' ? { type, value } : null
    case 'doc-comment': {
      const via = VIAS.find(known => known === message['via'])
      const isText = typeof text === 'string' && text.trim() !== '' && text.length <= MAX_TEXT
      return isText && via ? { type, text, via } : null
    }
    case 'doc-link':
      return isLine(url) && /^(?:https?:\/\/|mailto:)/i.test(url) ? { type, url } : null
    case 'doc-open':
      return isLine(path) && path.startsWith('/') ? { type, path } : null
    case 'doc-missing':
      return Number.isInteger(count) && (count as number) > 0 ? { type, count: count as number } : null
    default:
      return null
  }
}

const folderOf = (url: string) => url.slice(0, url.lastIndexOf('/') + 1)

/** Where a frame begins with what the phone kept for its page, and with its own fragment. */
export function frameAddress(url: string, seed: string, hash = ''): string {
  if (!seed) return url + hash
  return `${url}#seed=${encodeURIComponent(seed)}${hash && `&hash=${encodeURIComponent(hash)}`}`
}

/** Another page of the same folder. */
export const pageAddress = (url: string, path: string) =>
  folderOf(url) + path.split('/').map(encodeURIComponent).join('/')

/** A comment as the agent reads it: with the document's place on the Mac in place of its address here. */
export function composeComment(
  opened: { url: string; displayRoot: string },
  page: string,
  text: string,
  origin: string,
): string {
  const folder = `${opened.displayRoot}/`
  const address = folderOf(opened.url)
  const words = text.replaceAll(origin + address, folder).replaceAll(address, folder)
  return `[Phone comment] ${folder}${page}\n${words.trimEnd()}`
}

export const commentTooLong = (text: string) => text.length > PHONE_MAX_COMMENT_CHARS
