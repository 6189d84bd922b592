import { Refusal } from '../refusal'

export const ENTER = '\r'
export const ESCAPE = '\x1b'

/** The keys that callers can name, as a terminal sends them. */
export const NAMED_KEYS: ReadonlyMap<string, string> = new Map([
  ['enter', ENTER],
  ['escape', ESCAPE],
  ['esc', ESCAPE],
  ['tab', '\t'],
  ['shift-tab', '\x1b[Z'],
  ['backspace', '\x7f'],
  ['space', ' '],
  ['up', '\x1b[A'],
  ['down', '\x1b[B'],
  ['right', '\x1b[C'],
  ['left', '\x1b[D'],
  ['ctrl-c', '\x03'],
  ['ctrl-d', '\x04'],
  ['ctrl-l', '\x0c'],
  ['ctrl-u', '\x15'],
])

/** What a named key, or a single character, sends. */
export function resolveKey(key: string): string {
  const named = NAMED_KEYS.get(key.toLowerCase())
  if (named !== undefined) return named
  if (Array.from(key).length === 1) return key
  const names = [...NAMED_KEYS.keys()].join(', ')
  const message = `Unknown key "${key}". Use a single character or one of: ${names}.`
  throw new Refusal('bad_key', message)
}
