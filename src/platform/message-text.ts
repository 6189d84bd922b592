/**
 * Messages between a page and the main process as text. JSON with two additions: bytes travel as base64, and an
 * argument that is missing arrives as missing. Runs on both sides.
 */

/** Longer texts travel in pieces: browsers take much longer over larger ones. */
export const PIECE_LENGTH = 16 * 1024
/** Begin the pieces of a message; one that travels whole begins as its JSON text does. */
export const MORE_FOLLOWS = '+'
export const LAST_PIECE = '='
/** Begins a piece of bytes that goes ahead of its message, so that no side has to unpack them all in one go. */
export const BYTES_AHEAD = '#'
/** In whole groups of three bytes, which make four characters of base64. */
const BYTES_IN_PIECE = (PIECE_LENGTH / 4) * 3

const BYTES = '\0bytes'
const MISSING = '\0missing'
/** How the keys above look in JSON text; without one of them there is nothing to revive. */
const MARKED = '"\\u0000'

/** With `sendAhead`, long bytes leave in pieces of base64 before the message, which only names their number. */
export function encodeMessage(message: unknown[], sendAhead?: (piece: string) => void): string {
  const encodeBytes = (bytes: Uint8Array) => {
    if (!sendAhead || bytes.length <= BYTES_IN_PIECE) return { [BYTES]: toBase64(bytes) }
    for (let start = 0; start < bytes.length; start += BYTES_IN_PIECE) {
      sendAhead(toBase64(bytes.subarray(start, start + BYTES_IN_PIECE)))
    }
    return { [BYTES]: Math.ceil(bytes.length / BYTES_IN_PIECE) }
  }
  let end = message.length
  while (end > 0 && message[end - 1] === undefined) end--
  return JSON.stringify(
    message.slice(0, end).map(value => (value === undefined ? { [MISSING]: true } : value)),
    (_key, value) => {
      if (value instanceof Uint8Array) return encodeBytes(value)
      if (value instanceof ArrayBuffer) return encodeBytes(new Uint8Array(value))
      return value
    },
  )
}

/** `takeAhead` joins the next pieces that came ahead of the message. */
export function decodeText(text: string, takeAhead?: (pieces: number) => Uint8Array): unknown {
  if (!text.includes(MARKED)) return JSON.parse(text)
  const message = JSON.parse(text, (_key, value) => {
    if (typeof value !== 'object' || value === null || !(BYTES in value)) return value
    const bytes = value[BYTES]
    return typeof bytes === 'number' ? takeAhead!(bytes) : fromBase64(bytes)
  })
  if (!Array.isArray(message)) return message
  return message.map(value =>
    typeof value === 'object' && value !== null && MISSING in value ? undefined : value,
  )
}

declare const Buffer:
  | {
      from(
        data: ArrayBufferLike | string,
        offset?: number | 'base64',
        length?: number,
      ): Uint8Array & { toString(encoding: string): string }
    }
  | undefined
declare function btoa(text: string): string
declare function atob(text: string): string

function toBase64(bytes: Uint8Array): string {
  if (typeof Buffer !== 'undefined') {
    return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  }
  const native = (bytes as { toBase64?: () => string }).toBase64
  if (native) return native.call(bytes)
  // Whole groups of three bytes, so that the pieces can be joined.
  const group = 3 * 8192
  let text = ''
  for (let start = 0; start < bytes.length; start += group) {
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + group)))
  }
  return text
}

export function fromBase64(text: string): Uint8Array {
  if (typeof Buffer !== 'undefined') return Buffer.from(text, 'base64')
  const native = (Uint8Array as unknown as { fromBase64?: (text: string) => Uint8Array }).fromBase64
  if (native) return native(text)
  return Uint8Array.from(atob(text), character => character.charCodeAt(0))
}
