import { showCaret } from './caret'

/** Held sideways, the keyboard leaves less than this: room for the text and what is typed, and for nothing else. */
const TIGHT_HEIGHT = 300
/** The keyboard takes more of the window than any bar of the browser. */
const KEYBOARD_SHARE = 0.2
const TYPING_FIELD =
  'textarea, [contenteditable], input:not([type="button"], [type="checkbox"], [type="radio"], [type="submit"], [type="file"])'

const isField = (element: EventTarget | null) => element instanceof Element && element.matches(TYPING_FIELD)

/**
 * Keeps the page in what the phone's keyboard leaves of the window. Browsers shrink the window for it, or only what is seen of
 * it, or push the page up.
 */
export function installViewportFix(): void {
  const root = document.documentElement
  let settled = Infinity
  /** The window as it is without the keyboard, as far as it was seen. */
  let whole = { width: 0, height: 0 }
  let typedIn: Element | null = null
  const settle = () => {
    const height = Math.round(window.visualViewport?.height ?? window.innerHeight)
    root.style.setProperty('--phone-visible-height', `${height}px`)
    const isTyping = matchMedia('(pointer: coarse)').matches && isField(document.activeElement)
    const { innerWidth: width, innerHeight } = window
    whole = { width, height: Math.max(innerHeight, width === whole.width ? whole.height : 0) }
    const isKeyboardOpen = isTyping && whole.height - height > KEYBOARD_SHARE * whole.height
    root.toggleAttribute('data-keyboard', isKeyboardOpen)
    root.toggleAttribute('data-tight', isTyping && height < TIGHT_HEIGHT)
    typedIn?.removeAttribute('data-typed-in')
    typedIn = isTyping ? document.activeElement : null
    typedIn?.setAttribute('data-typed-in', '')
    const isShrinking = isKeyboardOpen && height < settled
    const hasChanged = isKeyboardOpen && height !== settled
    settled = isKeyboardOpen ? height : Infinity
    if (!isKeyboardOpen) return void root.style.removeProperty('--app-height')
    root.style.setProperty('--app-height', `${height}px`)
    // The browser has looked for the field in the page as it was.
    if (isShrinking) document.activeElement!.scrollIntoView({ block: 'nearest' })
    window.scrollTo(0, 0)
    if (hasChanged && typedIn instanceof HTMLTextAreaElement) showCaret(typedIn)
  }
  window.visualViewport?.addEventListener('resize', settle)
  window.visualViewport?.addEventListener('scroll', settle)
  window.addEventListener('resize', settle)
  window.addEventListener('orientationchange', settle)
  window.addEventListener('focusin', ({ target }) => {
    if (isField(target)) settle()
  })
  // Not at once, and so no style may ask for the focus itself: the button that is pressed would leave the finger.
  window.addEventListener('focusout', () => setTimeout(settle))
  settle()
}
