/** What the middle button may paste into. */
const TAKES_TEXT = '.xterm, input, textarea, [contenteditable]'

/**
 * On Linux, the middle button pastes the selected text into whatever has the keyboard, wherever the pointer is. Closing a
 * tab with it must not type into the session on screen.
 */
export function keepMiddlePressesFromPasting(): void {
  window.addEventListener(
    'mouseup',
    event => {
      const isOnText = event.target instanceof Element && event.target.closest(TAKES_TEXT)
      if (event.button === 1 && !isOnText) event.preventDefault()
    },
    true,
  )
}
