/**
 * In every frame, before its own code: keys that belong to the main process, and the browser's own shortcuts,
 * which would reload, close or zoom the application under the person's hands.
 */
import { fromBrowserAddress, schemeOf } from '../addresses'
import type { GuardMessage, KeyInput, TakenKey } from '../keys'

declare global {
  interface Window {
    /** Set by the layer for the length of this script. */
    __orvaneGuard?: (text: string) => void
    __orvaneGuardSettings?: { taken: readonly TakenKey[]; isMac: boolean; secret: string }
  }
}

const report = window.__orvaneGuard
const settings = window.__orvaneGuardSettings
delete window.__orvaneGuard
delete window.__orvaneGuardSettings

// No policy keeps these from the network.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name)
if (window !== window.top) {
  // A frame would speak to the desktop as if it were the application.
  Reflect.deleteProperty(window, 'Notification')
  // Within the page, the keyboard goes where its code wants it. From elsewhere, only the person brings it.
  window.focus = () => {}
  const { focus } = HTMLElement.prototype
  HTMLElement.prototype.focus = function (this: HTMLElement, options) {
    if (document.hasFocus()) focus.call(this, options)
  }
}

if (report && settings) {
  const { taken, isMac, secret } = settings
  const address = fromBrowserAddress(location.href)
  const scheme = schemeOf(address)
  const inTopFrame = window === window.top
  const tell = (message: GuardMessage) => report(secret + JSON.stringify(message))
  const primaryIn = (event: KeyboardEvent) => (isMac ? event.metaKey : event.ctrlKey)

  const takes = (event: KeyboardEvent): boolean =>
    taken.some(
      rule =>
        (rule.keys.includes(event.key.toLowerCase()) || rule.keys.includes(event.code)) &&
        (!rule.primary || primaryIn(event)) &&
        !(rule.withoutShift && event.shiftKey) &&
        (!rule.inFrameOf || rule.inFrameOf === scheme),
    )

  const isDialogOpen = () => inTopFrame && document.querySelector('orvane-dialog') !== null

  // First of all, so that no later listener can keep the browser's shortcuts alive by stopping the event.
  window.addEventListener(
    'keydown',
    event => {
      if (!(isMac ? isMacBrowserKey(event) : isBrowserKey(event, event.ctrlKey))) return
      cancelQuietly(event, () => {
        if (event.repeat || isDialogOpen()) return
        const key = event.key.toUpperCase()
        if (key === 'F10') tell(['unused-key', key])
        else if (primaryIn(event) && !event.shiftKey && !event.altKey)
          tell(['unused-key', `CmdOrCtrl+${key}`])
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
  window.addEventListener('keydown', onKey, { capture: true })
  window.addEventListener('keyup', onKey, { capture: true })
  window.addEventListener('keypress', isUnderDialog, { capture: true })

  // The page around a frame learns of presses in it here: the frame itself could say anything.
  if (!inTopFrame) {
    const tellPress = (event: Event) => event.isTrusted && tell(['press', address])
    window.addEventListener('pointerdown', tellPress, { capture: true })
  }

  // The browser's own menu offers to reload, to go back and to print.
  window.addEventListener('contextmenu', event => cancelQuietly(event), { capture: true })

  // Pinching arrives as a wheel with Control held.
  const cancelZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault()
  }
  window.addEventListener('wheel', cancelZoom, { passive: false })

  // A file or link that nobody takes would open in a window of the browser. Text fields take text by themselves.
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, event => {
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
  const reportFocus = () => tell(['focus', hasKeyboard(), address])
  window.addEventListener('focus', reportFocus)
  window.addEventListener('blur', () => setTimeout(reportFocus))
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
    for (const event of ['load', 'resize', 'mouseover', 'focus']) window.addEventListener(event, reportMove)
    // The browser asks us then whether the window may close.
    window.addEventListener('beforeunload', event => event.preventDefault())
    // The browser would open a tab or a window of its own.
    const openOutside = (address: unknown): null => {
      tell(['open', new URL(String(address ?? ''), document.baseURI).href])
      return null
    }
    window.open = openOutside as typeof window.open
    const onClick = (event: MouseEvent) => {
      const link = (event.target as Element | null)?.closest?.('a[href]') as HTMLAnchorElement | null
      if (!link || event.defaultPrevented) return
      const leaves = link.target !== '' && link.target !== '_self'
      if (!leaves && !event.ctrlKey && !event.metaKey && !event.shiftKey && event.button !== 1) return
      event.preventDefault()
      openOutside(link.href)
    }
    window.addEventListener('click', onClick)
    window.addEventListener('auxclick', event => {
      if (event.button === 1) onClick(event)
    })
  }
}

/** By themselves: help, search, reload, the caret, the whole screen and its tools. F10 shows our menu instead. */
const ALONE = ['f1', 'f3', 'f5', 'f6', 'f7', 'f11', 'f12', 'browserrefresh']
const WITH_PRIMARY = [...'rpfgsoujdhwtnlq[]+-=0', 'f4']
/** Its developer tools, and the page that deletes what we keep in it. */
const WITH_PRIMARY_AND_SHIFT = ['i', 'c', 'delete']

/** Its tools and pages of its own. Option makes other characters of the letters, which stay where they are. */
const WITH_COMMAND_AND_OPTION = [...'BCFIJLPU'].map(letter => `Key${letter}`)

function isMacBrowserKey(event: KeyboardEvent): boolean {
  const { code, metaKey, ctrlKey, altKey, shiftKey } = event
  // The whole screen, its lock, emoji and the dictionary: all the system's.
  if (metaKey && ctrlKey) return false
  if (!metaKey) return isBrowserKey(event, false)
  if (altKey) return WITH_COMMAND_AND_OPTION.includes(code)
  const name = event.key.toLowerCase()
  // The system hides the application with the one, and logs the person out with the other.
  if (name === 'h' ? !shiftKey : name === 'q' && shiftKey) return false
  // Settings, history, and the page that deletes what we keep in the browser.
  return name === ',' || name === 'y' || (shiftKey && name === 'backspace') || isBrowserKey(event, true)
}

/** Whether the browser would do something of its own with the key. */
function isBrowserKey({ key, shiftKey }: KeyboardEvent, withPrimary: boolean): boolean {
  const name = key.toLowerCase()
  if (name === 'f10') return !shiftKey
  // The browser's task manager.
  if (name === 'escape') return shiftKey
  if (ALONE.includes(name)) return true
  return withPrimary && (WITH_PRIMARY.includes(name) || (shiftKey && WITH_PRIMARY_AND_SHIFT.includes(name)))
}

/**
 * Keeps the browser from acting on an event. Done before the page sees it, since the page may stop it on its way;
 * to the page it looks untouched, so that it can still use the event and see whether another part of it did.
 */
function cancelQuietly(event: Event, ifUnused?: () => void): void {
  event.preventDefault()
  let used = false
  Object.defineProperties(event, {
    defaultPrevented: { get: () => used },
    preventDefault: {
      value: () => {
        used = true
      },
    },
  })
  if (ifUnused) setTimeout(() => used || ifUnused())
}
