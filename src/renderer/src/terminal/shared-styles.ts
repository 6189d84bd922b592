import type { Terminal } from '@xterm/xterm'

/** What tells the rules of two terminals apart: the class of their owner and the names of its animations. */
const OWNER = /\.xterm-dom-renderer-owner-\d+/g
const ANIMATION = /\b(blink_[a-z]+)_\d+/g
const BLINK_MS = 500

const shared = document.createElement('style')
let sharedFont = ''

/**
 * Without a graphics processor, each emulator brings some 800 style rules of its own into the page, and every change
 * of the window would look through those of all sessions. They say the same, so one set serves all terminals. Only a
 * hidden one may still have the font of before, which is not to be theirs.
 */
export function shareStyles(terminal: Terminal, hasFontOfNow = true): void {
  const own = [...terminal.element!.querySelectorAll('style')]
  if (own.length === 0) return
  // The emulator writes its rules anew when its size changes, which would take back `disabled`.
  for (const style of own) style.media = 'not all'
  const font = `${terminal.options.fontSize} ${terminal.options.fontFamily}`
  if (font === sharedFont || !hasFontOfNow) return
  sharedFont = font
  const rules = own.map(style => style.textContent).join('\n')
  shared.textContent = rules
    .replace(OWNER, '.xterm')
    .replace(ANIMATION, '$1')
    .replaceAll('step-end infinite', 'step-end infinite paused')
  if (!shared.isConnected) setInterval(blink, BLINK_MS)
  document.head.append(shared)
}

/** Cursors that have been where they are for a while. One that has just moved stays visible. */
const resting = new WeakSet<Animation>()

/**
 * A running animation has the browser draw sixty pictures a second, also when they are all the same. So the cursor's
 * stands still, and is moved on from here.
 */
function blink(): void {
  if (document.hidden) return
  for (const animation of document.getAnimations()) {
    if (!(animation instanceof CSSAnimation && animation.animationName.startsWith('blink_'))) continue
    if (resting.has(animation)) animation.currentTime = animation.currentTime === 0 ? BLINK_MS : 0
    resting.add(animation)
  }
}
