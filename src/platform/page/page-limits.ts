/**
 * In every frame, in the page's own world and before its own code: takes away what no policy covers, and hides from the page
 * that we keep the browser from acting on some events. The page can change all of this, so nothing is reported from here.
 */
import { FRAME_MESSAGE_EVENT, mayHear } from '../../shared/documents'
import { spaceCostlyCalls } from './documents/costly-calls'
import { listen, outlastRewriting } from './documents/listeners'
import { tellOtherWorld } from './guard/between-worlds'

// No policy keeps these from the network.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name)

/**
 * The guard has cancelled the event before the page sees it, since the page may stop it on its way. To the page it looks
 * untouched, so that it can still use the event and see whether another part of it did.
 */
function showUntouched(event: Event): void {
  if (!event.defaultPrevented) return
  let used = false
  Object.defineProperties(event, {
    defaultPrevented: { get: () => used },
    preventDefault: {
      value: () => {
        used = true
        tellOtherWorld('orvane:key-used')
      },
    },
  })
}
listen('keydown', showUntouched, { capture: true })
listen('contextmenu', showUntouched, { capture: true })

if (window === window.top) {
  // First of all: some packages read whatever is sent to the window.
  window.addEventListener(
    'message',
    event => {
      const news = new CustomEvent(FRAME_MESSAGE_EVENT, { cancelable: true, detail: event })
      if (!mayHear(window, event.source, news)) event.stopImmediatePropagation()
    },
    { capture: true },
  )
  openOutside()
} else {
  outlastRewriting(() => tellOtherWorld('orvane:rewritten'))
  // A frame would speak to the desktop as if it were the application, take the next click anywhere on the screen, or hold up the
  // whole browser with messages that reach no other page.
  for (const name of ['Notification', 'EyeDropper', 'BroadcastChannel']) Reflect.deleteProperty(window, name)
  keepKeyboardAway()
  keepFromOwnPages()
  spaceCostlyCalls(() => tellOtherWorld('orvane:flood'))
}

/**
 * Nobody is asked when a page goes to one of its own making. So what it makes gets no type: going there would be a download, which
 * frames may not begin, and the page stays. Pictures and sounds are known by their content, all but one kind.
 */
function keepFromOwnPages(): void {
  const { createObjectURL } = URL
  const { slice } = Blob.prototype
  URL.createObjectURL = source => {
    if (!(source instanceof Blob) || source.type.startsWith('image/svg')) return createObjectURL(source)
    return createObjectURL(Reflect.apply(slice, source, [0, source.size, 'application/octet-stream']))
  }
}

/** Within the page, the keyboard goes where its code wants it. From elsewhere, only the person brings it. */
function keepKeyboardAway(): void {
  window.focus = () => {}
  const { focus } = HTMLElement.prototype
  HTMLElement.prototype.focus = function (this: HTMLElement, options) {
    if (document.hasFocus()) focus.call(this, options)
  }
  // It brings the keyboard along.
  for (const { prototype } of [HTMLInputElement, HTMLTextAreaElement]) {
    const { select } = prototype
    prototype.select = function (this: HTMLElement) {
      if (document.hasFocus()) select.call(this)
    }
  }
}

/** The browser would open a tab or a window of its own. */
function openOutside(): void {
  const open = (address: unknown): null => {
    window.orvanePlatform?.send(['platform:open', new URL(String(address ?? ''), document.baseURI).href])
    return null
  }
  window.open = open as typeof window.open
  const onClick = (event: MouseEvent) => {
    const link = (event.target as Element | null)?.closest?.('a[href]') as HTMLAnchorElement | null
    if (!link || event.defaultPrevented) return
    const leaves = link.target !== '' && link.target !== '_self'
    if (!leaves && !event.ctrlKey && !event.metaKey && !event.shiftKey && event.button !== 1) return
    event.preventDefault()
    open(link.href)
  }
  window.addEventListener('click', onClick)
  window.addEventListener('auxclick', event => {
    if (event.button === 1) onClick(event)
  })
}
