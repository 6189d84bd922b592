import { type KeyPress, namedKey } from '../../shortcuts/platform-keys'

const TEXT_EDIT_KEYS = new Set([
  ...['a', 'c', 'v', 'x', 'z', 'y', 'k'],
  ...['arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'backspace', 'delete', 'home', 'end', 'enter'],
])

/** Whether the focused field keeps the key. A terminal's hidden text box isn't a field to the person. */
export function typingInField(press: KeyPress): boolean {
  const focused = document.activeElement
  if (focused instanceof HTMLInputElement) return true
  if (!(focused instanceof HTMLTextAreaElement) || focused.closest('.xterm')) return false
  return focused.dataset['appShortcuts'] !== 'true' || TEXT_EDIT_KEYS.has(namedKey(press))
}

/** Whether a field has the keyboard that belongs neither to a terminal nor to a chat. */
export function typingElsewhere(): boolean {
  const focused = document.activeElement
  const isField = focused?.matches('input, textarea, [contenteditable]:not([contenteditable="false"])')
  return isField === true && !focused!.closest('.xterm, .chat-view')
}
