import type { Terminal } from '@xterm/xterm'

/** What tells the rules of two terminals apart: the class of their owner and the names of its animations. */
const OWNER = /\.xterm-dom-renderer-owner-\d+/g
const ANIMATION = /\b(blink_[a-z]+)_\d+/g

const shared = document.createElement('style')
let sharedFont = ''

/**
 * Without a graphics processor, each emulator brings some 800 style rules of its own into the page, and every change
 * of the window would look through those of all sessions. They say the same, so one set serves all terminals.
 */
export function shareStyles(terminal: Terminal): void {
  const own = [...terminal.element!.querySelectorAll('style')]
  if (own.length === 0) return
  // The emulator writes its rules anew when its size changes, which would take back `disabled`.
  for (const style of own) style.media = 'not all'
  const font = `${terminal.options.fontSize} ${terminal.options.fontFamily}`
  if (font === sharedFont) return
  sharedFont = font
  const rules = own.map(style => style.textContent).join('\n')
  shared.textContent = rules.replace(OWNER, '.xterm').replace(ANIMATION, '$1')
  document.head.append(shared)
}
