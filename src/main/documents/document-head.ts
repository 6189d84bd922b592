/** So much of a document's beginning is looked at. */
export const DOCUMENT_HEAD_BYTES = 64 * 1024
const CHARSET_SCAN_BYTES = 1024
const CHARSET = /<meta\b[^>]*?\bcharset\s*=\s*["']?\s*([\w.:-]{1,40})/i

/** The character set that a document is in; null for those that aren't shown, whose bytes are no plain text. */
export function documentCharset(head: Buffer): string | null {
  if (['fffe', 'feff'].includes(head.toString('hex', 0, 2))) return null
  const named = CHARSET.exec(head.toString('latin1', 0, CHARSET_SCAN_BYTES))?.[1]?.toLowerCase() ?? 'utf-8'
  return named.startsWith('utf-16') ? null : named
}

/**
 * The byte at which a script is put into a document so that it runs before the document's own, and after what must stand at
 * the very beginning.
 */
export function bridgeOffset(head: Buffer): number {
  const text = head.toString('latin1')
  let offset = text.startsWith('\xef\xbb\xbf') ? 3 : 0
  for (;;) {
    while (/^[\t\n\f\r ]/.test(text.slice(offset, offset + 1))) offset++
    const closing = closingOf(text.slice(offset, offset + 9))
    const end = closing ? text.indexOf(closing, offset) : -1
    if (!closing || end < 0) return offset
    offset = end + closing.length
  }
}

function closingOf(opening: string): string | null {
  if (opening.startsWith('<!--')) return '-->'
  return /^<(?:!doctype|\?)/i.test(opening) ? '>' : null
}

const ENTITIES = [
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&#39;', "'"],
  // Last, or it would make new ones of the others.
  ['&amp;', '&'],
] as const

export function documentTitle(head: Buffer): string | null {
  // With limits, or a document full of beginnings would take seconds.
  const title = /<title\b[^<>]*>([\s\S]{0,1000}?)<\/title/i.exec(head.toString())?.[1] ?? ''
  const line = title.replace(/\s+/g, ' ').trim()
  return ENTITIES.reduce((text, [entity, sign]) => text.replaceAll(entity, sign), line) || null
}
