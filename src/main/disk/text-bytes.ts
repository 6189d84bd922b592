/** Texts hold no NUL; most other files do so soon. */
export const BINARY_SCAN_BYTES = 8 * 1024

/** The two encodings that are full of NULs begin with a mark. */
function wideEncoding(bytes: Buffer): string | null {
  const mark = bytes.toString('hex', 0, 2)
  if (mark === 'fffe') return 'utf-16le'
  return mark === 'feff' ? 'utf-16be' : null
}

/** Whether a file is a text, by its beginning. */
export const isText = (beginning: Buffer): boolean =>
  wideEncoding(beginning) !== null || !beginning.subarray(0, BINARY_SCAN_BYTES).includes(0)

export function decodeText(bytes: Buffer): string {
  const wide = wideEncoding(bytes)
  if (wide) return new TextDecoder(wide).decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder(isKorean(bytes) ? 'euc-kr' : 'latin1').decode(bytes)
  }
}

/** In EUC-KR, what isn't ASCII comes in pairs of high bytes. */
function isKorean(bytes: Buffer): boolean {
  const isHigh = (byte = 0) => byte >= 0xa1 && byte <= 0xfe
  for (let at = 0; at < bytes.length; at++) {
    if (bytes[at]! < 0x80) continue
    if (!isHigh(bytes[at]) || !isHigh(bytes[at + 1])) return false
    at++
  }
  return true
}
