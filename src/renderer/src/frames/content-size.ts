/** How much text and binary data a message holds, wherever in it they are. */
export function contentSize(message: unknown): number {
  let size = 0
  const seen = new Set<unknown>()
  const count = (value: unknown) => {
    if (typeof value === 'string') size += value.length
    if (typeof value !== 'object' || value === null || seen.has(value)) return
    seen.add(value)
    if (value instanceof ArrayBuffer) size += value.byteLength
    else if (ArrayBuffer.isView(value)) count(value.buffer)
    else if (value instanceof Map || value instanceof Set) for (const entry of value) count(entry)
    else for (const part of Object.values(value)) count(part)
  }
  count(message)
  return size
}
