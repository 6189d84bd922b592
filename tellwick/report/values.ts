/** What hosts hand in may be missing, may fail, and may be anything. */

export const textOr = <Other>(value: unknown, other: Other): string | Other =>
  typeof value === 'string' ? value : other

/** A text with something in it. */
export const nullableString = (value: unknown): string | null =>
  typeof value === 'string' && value !== '' ? value : null

export const nullableNumber = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null

type Fields = Readonly<Record<string, unknown>>

/** The fields of a record; of anything else none. */
export const fieldsOf = (value: unknown): Fields =>
  (typeof value === 'object' && value !== null ? value : {}) as Fields

export function safeCall<Answer, Fallback>(
  provider: (() => Answer) | undefined,
  fallback: Fallback,
): Answer | Fallback {
  try {
    return typeof provider === 'function' ? provider() : fallback
  } catch {
    return fallback
  }
}

/** Plain data, without functions and circles. Null for anything but a record. */
export function toPlainRecord(value: unknown): Record<string, unknown> | null {
  const met = new WeakSet<object>()
  const once = (_: string, inner: unknown) => {
    if (typeof inner === 'function') return undefined
    if (typeof inner !== 'object' || inner === null) return inner
    if (met.has(inner)) return '[Circular]'
    met.add(inner)
    return inner
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null
  try {
    const plain: unknown = JSON.parse(JSON.stringify(value, once))
    return typeof plain === 'object' && !Array.isArray(plain) ? (plain as Record<string, unknown>) : null
  } catch {
    return null
  }
}
