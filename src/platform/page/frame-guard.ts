/**
 * In every frame, before its own code: keys that belong to the main process, and the browser's own shortcuts, which would
 * reload, close or zoom the application under the person's hands. It runs in a world of its own, where the page can change
 * nothing, and only there is a way to report something. What must change the page's own objects is in `page-limits.ts`.
 */
import { fromBrowserAddress, schemeOf } from '../addresses'
import type { GuardMessage, KeyInput, TakenKey } from '../keys'
import { listen, listenAgain } from './documents/listeners'
import { hearOtherWorld, tellOtherWorld } from './guard/between-worlds'
import { isBrowserKey, isMacBrowserKey } from './guard/browser-keys'
import { keepStolenKeys } from './guard/stolen-keys'

declare global {
  interface Window {
    /** Set by the layer. */
    __orvaneGuardSettings?: { taken: readonly TakenKey[]; isMac: boolean; isDevelopment: boolean }
    /** The way to the main process. The layer adds it a moment after this script has run, and calls the other one then. */
    __orvaneGuard?: (text: string) => void
    __orvaneGuardHeard?: () => void
  }
}

const { taken, isMac, isDevelopment } = window.__orvaneGuardSettings!
const inTopFrame = window === window.top

const untold: string[] = []
window.__orvaneGuardHeard = () => {
  for (const text of untold.splice(0)) window.__orvaneGuard!(text)
}

function tell(message: GuardMessage): void {
  untold.push(JSON.stringify(message))
  if (window.__orvaneGuard) window.__orvaneGuardHeard!()
}

/** For what is reported: a page can invent events. */
function onReal<Type extends keyof WindowEventMap>(
  type: Type,
  heard: (event: WindowEventMap[Type]) => void,
  options?: AddEventListenerOptions,
): void {
  listen(type, event => event.isTrusted && heard(event), options)
}

const primaryIn = (event: KeyboardEvent) => (isMac ? event.metaKey : event.ctrlKey)

/** A frame that a page has made for itself belongs to that page. */
const scheme = schemeOf(fromBrowserAddress(location.protocol === 'about:' ? document.baseURI : location.href))
const takes = (event: KeyboardEvent): boolean =>
  taken.some(
    rule =>
      (rule.keys.includes(event.key.toLowerCase()) || rule.keys.includes(event.code)) &&
      (!rule.primary || primaryIn(event)) &&
      !(rule.withoutShift && event.shiftKey) &&
      (!rule.inFrameOf || rule.inFrameOf === scheme),
  )

const isDialogOpen = () => inTopFrame && document.querySelector('orvane-dialog') !== null

/** The last of the browser's keys that was pressed, and whether the page had a use for it. */
let pressed = { isUsed: false }
hearOtherWorld('orvane:key-used', () => {
  pressed.isUsed = true
})

// First of all, so that no later listener can keep the browser's shortcuts alive by stopping the event.
listen(
  'keydown',
  event => {
    if (!(isMac ? isMacBrowserKey(event) : isBrowserKey(event, event.ctrlKey))) return
    // The browser's developer tools.
    if (isDevelopment && event.key === 'F12') return
    event.preventDefault()
    if (!event.isTrusted || event.repeat || isDialogOpen()) return
    const press = { isUsed: false }
    pressed = press
    setTimeout(() => {
      if (press.isUsed) return
      const key = event.key.toUpperCase()
      if (key === 'F10') tell(['unused-key', key])
      else if (primaryIn(event) && !event.shiftKey && !event.altKey) tell(['unused-key', `CmdOrCtrl+${key}`])
    })
  },
  { capture: true },
)

/** Under a dialog of the layer, the page gets no keys. */
const isUnderDialog = (event: Event): boolean => {
  if (!isDialogOpen()) return false
  event.stopImmediatePropagation()
  return true
}

const onKey = (event: KeyboardEvent) => {
  // The folder chooser hears nothing else of keys.
  if (event.type === 'keydown' && /^[/~]$/.test(event.key) && isDialogOpen())
    tellOtherWorld('orvane:path-key')
  if (isUnderDialog(event) || !takes(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  const input: KeyInput = {
    type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
    key: event.key,
    code: event.code,
    control: event.ctrlKey,
    meta: event.metaKey,
    shift: event.shiftKey,
    alt: event.altKey,
    isAutoRepeat: event.repeat,
  }
  tell(['key', input])
}
onReal('keydown', onKey, { capture: true })
onReal('keyup', onKey, { capture: true })
listen('keypress', isUnderDialog, { capture: true })

if (!inTopFrame) {
  // The page around a frame learns of presses in it here: the frame itself could say anything.
  onReal('pointerdown', () => tell(['press']), { capture: true })
  keepStolenKeys(onReal)
}

const TELL_USE_MS = 2000
let toldUseAt = Number.NEGATIVE_INFINITY
for (const type of ['keydown', 'pointerdown', 'pointermove', 'wheel'] as const) {
  const used = () => {
    const now = performance.now()
    if (now - toldUseAt < TELL_USE_MS) return
    toldUseAt = now
    tell(['used'])
  }
  onReal(type, used, { capture: true, passive: true })
}

// The browser's own menu offers to reload, to go back and to print.
listen('contextmenu', event => event.preventDefault(), { capture: true })

// Pinching arrives as a wheel with Control held.
const cancelZoom = (event: WheelEvent) => {
  if (event.ctrlKey) event.preventDefault()
}
listen('wheel', cancelZoom, { passive: false })

// A file or link that nobody takes would open in a window of the browser. Text fields take text by themselves.
for (const type of ['dragover', 'drop'] as const) {
  listen(type, event => {
    const { dataTransfer } = event
    if (event.defaultPrevented || !dataTransfer) return
    const overText = (event.target as Element | null)?.closest?.('input, textarea, [contenteditable]')
    if (overText && !dataTransfer.types.includes('Files')) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  })
}

// While a frame inside has the keyboard, that frame tells so itself.
const hasKeyboard = () => document.hasFocus() && document.activeElement?.tagName !== 'IFRAME'
const reportFocus = () => tell(['focus', hasKeyboard()])
onReal('focus', reportFocus)
onReal('blur', () => setTimeout(reportFocus))

if (inTopFrame) {
  document.addEventListener('visibilitychange', () =>
    tell(['visible', document.visibilityState === 'visible']),
  )
  // A page isn't told that its window was moved, but the pointer comes back to it afterwards.
  let place = ''
  const reportMove = () => {
    const now = [screenX, screenY, outerWidth, outerHeight].join()
    if (now !== place) tell(['moved'])
    place = now
  }
  for (const event of ['load', 'resize', 'mouseover', 'focus'] as const) onReal(event, reportMove)
  // The browser asks us then whether the window may close.
  listen('beforeunload', event => event.preventDefault())
} else {
  // Also when the page found a way around our own script that tells of it.
  hearOtherWorld('orvane:rewritten', listenAgain)
  hearOtherWorld('orvane:flood', () => tell(['flood']))
  new MutationObserver(listenAgain).observe(document, { childList: true })
}
