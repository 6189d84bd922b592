const EACH_VALUE = 8

/** How much a message holds, wherever in it that is. Once it is more than `most`, the rest isn't counted. */
export function contentSize(message: unknown, most: number): number {
  let content = 0
  const seen = new Set<unknown>()
  // It grows while it is read: messages may lie deeper in each other than calls can.
  const values = [message]
  const size = () => content + values.length * EACH_VALUE
  for (const value of values) {
    if (typeof value === 'string') content += value.length
    if (typeof value !== 'object' || value === null || seen.has(value)) continue
    seen.add(value)
    if (value instanceof ArrayBuffer) content += value.byteLength
    for (const part of partsOf(value)) {
      values.push(part)
      if (size() > most) return size()
    }
  }
  return size()
}

function partsOf(value: object): Iterable<unknown> {
  if (value instanceof ArrayBuffer) return []
  if (ArrayBuffer.isView(value)) return [value.buffer]
  const isList = Array.isArray(value) || value instanceof Map || value instanceof Set
  return isList ? value : Object.values(value)
}
