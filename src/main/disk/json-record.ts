/** A JSON object whose fields have yet to be looked at. */
export type JsonRecord = Record<string, unknown>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Anything but a plain object reads as an empty one, so that a missing or malformed field fails its test. */
export function asRecord(value: unknown): JsonRecord {
  return isRecord(value) ? value : EMPTY
}

const EMPTY: JsonRecord = Object.freeze({})

/** A field's text; empty when it holds none. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** The record on one line of an agent's file, or null when there is none. */
export function parseRecord(line: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(line)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}
