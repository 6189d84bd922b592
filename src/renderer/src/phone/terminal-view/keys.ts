const ESC = '\x1b'

/** The keys that a phone's keyboard lacks. */
export const KEY_BAR_ITEMS = [
  { item: 'Escape', label: 'Esc', name: 'Escape', sends: ESC },
  { item: 'Tab', label: 'Tab', name: 'Tab', sends: '\t' },
  { item: 'BackTab', label: '⇧Tab', name: 'Shift Tab', sends: `${ESC}[Z` },
  { item: 'Ctrl', label: 'Ctrl', name: 'Control', sends: '' },
  { item: 'ArrowUp', label: '↑', name: 'Up', arrow: 'A' },
  { item: 'ArrowDown', label: '↓', name: 'Down', arrow: 'B' },
  { item: 'ArrowLeft', label: '←', name: 'Left', arrow: 'D' },
  { item: 'ArrowRight', label: '→', name: 'Right', arrow: 'C' },
  { item: 'ctrl-c', label: '^C', name: 'Control C', sends: '\x03' },
  { item: 'Enter', label: '⏎', name: 'Enter', sends: '\r' },
] as const

export type KeyBarItem = (typeof KEY_BAR_ITEMS)[number]

/** What a key types. Programs may ask for other arrow keys. */
export function keySequence(key: KeyBarItem, applicationCursorKeys: boolean, ctrl: boolean): string {
  if (!('arrow' in key)) return key.sends
  if (ctrl) return `${ESC}[1;5${key.arrow}`
  return `${ESC}${applicationCursorKeys ? 'O' : '['}${key.arrow}`
}

const ARROW = /^\x1b(?:[[O]|\[1;5)([A-D])$/

/** What the person has pressed, as the key bar calls it. */
export function keyName(data: string): string {
  const arrow = ARROW.exec(data)?.[1]
  const key = KEY_BAR_ITEMS.find(item => ('arrow' in item ? item.arrow === arrow : item.sends === data))
  return key?.label ?? `^${String.fromCharCode(data.charCodeAt(0) ^ 64)}`
}

/** What a character is together with Ctrl; null when that is nothing. */
export function controlCharacter(text: string): string | null {
  if (text === ' ') return '\0'
  if (text === '?') return '\x7f'
  const code = text.length === 1 ? text.toUpperCase().charCodeAt(0) : 0
  return code >= 64 && code <= 95 ? String.fromCharCode(code - 64) : null
}

const KEY_REPEAT_DELAY_MS = 400
const KEY_REPEAT_INTERVAL_MS = 50
const KEY_REPEAT_MOVE_SLOP_PX = 10

/** A key that is held goes on typing. A short press types by its click. */
export function createKeyRepeat(send: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let start = { x: 0, y: 0 }
  let isRepeating = false
  let swallowsClick = false
  const stop = () => {
    clearTimeout(timer)
    isRepeating = false
  }
  const repeat = () => {
    isRepeating = true
    timer = setTimeout(repeat, KEY_REPEAT_INTERVAL_MS)
    send()
  }
  return {
    press(x: number, y: number) {
      stop()
      swallowsClick = false
      start = { x, y }
      timer = setTimeout(repeat, KEY_REPEAT_DELAY_MS)
    },
    move(x: number, y: number) {
      if (!isRepeating && Math.hypot(x - start.x, y - start.y) > KEY_REPEAT_MOVE_SLOP_PX) stop()
    },
    release() {
      swallowsClick ||= isRepeating
      stop()
    },
    cancel: stop,
    takeClick() {
      const isOwn = !swallowsClick
      swallowsClick = false
      return isOwn
    },
  }
}
