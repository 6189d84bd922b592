import type { ShortcutBinding } from '../../../shared/records/settings'
import { isMac } from '../ui/mac'

/** What a key press says of the modifiers. */
export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>

export const hasPrimaryModifier = (press: Pick<KeyPress, 'metaKey' | 'ctrlKey'>, mac = isMac) =>
  mac ? press.metaKey : press.ctrlKey

/** On macOS, keys with Control belong to the terminal. */
export const hasTerminalOnlyModifier = (press: KeyPress, mac = isMac) => mac && press.ctrlKey

const PUNCTUATION_BY_CODE: Readonly<Record<string, string | undefined>> = {
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Minus: '-',
  Equal: '=',
}

/** The key by its place on the keyboard, whatever the layout, Shift or Option make of it. */
export function keyFromCode(code: string): string | null {
  const [, letterOrDigit] = /^(?:Key([A-Z])|Digit(\d))$/.exec(code)?.filter(Boolean) ?? []
  return letterOrDigit?.toLowerCase() ?? PUNCTUATION_BY_CODE[code] ?? null
}

export function matchShortcut(press: KeyPress, binding: ShortcutBinding, mac = isMac): boolean {
  const wanted = binding.code.toLowerCase()
  if (wanted === '' || hasTerminalOnlyModifier(press, mac)) return false
  return (
    (press.key.toLowerCase() === wanted || keyFromCode(press.code) === wanted) &&
    hasPrimaryModifier(press, mac) === binding.modifiers.includes('mod') &&
    press.shiftKey === binding.modifiers.includes('shift') &&
    press.altKey === binding.modifiers.includes('alt')
  )
}
