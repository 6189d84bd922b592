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

/** Where brackets are keys of their own, Shift makes braces of them. */
const BRACKETS: Readonly<Record<string, string | undefined>> = { '{': '[', '}': ']' }

/**
 * The key that a press stands for. Letters and signs are what the layout makes them, so that the keys are those that a row
 * names. By its place go digits, letters of other scripts, what Shift makes of another sign, and on macOS all that Option
 * makes.
 */
export function namedKey({ key, code, shiftKey, altKey }: KeyPress, mac = isMac): string {
  const place = keyFromCode(code)
  if (place === null) return key.toLowerCase()
  if (key.length > 1 || (mac && altKey)) return place
  if (shiftKey && BRACKETS[key]) return BRACKETS[key]
  const isSign = /^[!-/:-@[-`{-~]$/.test(key) && (!shiftKey || /^[a-z]$/.test(place))
  return isSign || /^[a-z]$/i.test(key) ? key.toLowerCase() : place
}

export function matchShortcut(press: KeyPress, binding: ShortcutBinding, mac = isMac): boolean {
  const { key, code, shiftKey, altKey } = press
  const { modifiers } = binding
  const wanted = binding.code.toLowerCase()
  if (wanted === '' || hasTerminalOnlyModifier(press, mac)) return false
  return (
    hasPrimaryModifier(press, mac) === modifiers.includes('mod') &&
    shiftKey === modifiers.includes('shift') &&
    altKey === modifiers.includes('alt') &&
    (namedKey(press, mac) === wanted ||
      // Such as ">", wherever it is.
      (shiftKey && key === binding.key) ||
      // On some layouts, these keys make signs, and digits only with Shift.
      (/^\d$/.test(wanted) && keyFromCode(code) === wanted))
  )
}

/**
 * The names of the bindings that a press stands for. When none has the sign that the layout makes there, it goes by the place of
 * the key: on some layouts, the sign of a binding can't be made with these modifiers.
 */
export function pressedShortcuts<Name extends string>(
  press: KeyPress,
  bindings: readonly (readonly [Name, ShortcutBinding])[],
  mac = isMac,
): Name[] {
  const matching = (press: KeyPress) =>
    bindings.filter(([, binding]) => matchShortcut(press, binding, mac)).map(([name]) => name)
  const named = matching(press)
  const place = PUNCTUATION_BY_CODE[press.code]
  const isSign = press.key.length === 1 && !/\p{L}/u.test(press.key)
  return named.length === 0 && place && isSign ? matching({ ...press, key: place }) : named
}
