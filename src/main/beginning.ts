/** Most bytes that one UTF-16 code unit takes. */
const UNIT_BYTES = 3

/** Shared by all calls: thousands of small buffers would keep the garbage collector busy. */
const scratch = Buffer.allocUnsafeSlow(64 * 1024)

/**
 * The first so many UTF-16 code units of a text, as a text of its own: the engine makes a plain slice a view
 * that keeps the whole text in memory, and an agent's outputs can be megabytes long.
 */
export function beginning(text: string, length: number): string {
  if (text.length <= length) return text
  const start = text.slice(0, length)
  if (length * UNIT_BYTES > scratch.length) return Buffer.from(start).toString()
  return scratch.toString('utf8', 0, scratch.write(start))
}
