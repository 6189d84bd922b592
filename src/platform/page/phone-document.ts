/**
 * In every document that a phone opens, before the document's own code: gives it a place to keep things, hands its comments
 * to the page around it, and keeps the phone's keyboard from covering what is typed.
 */
import type { PhoneDocMessage } from '../../shared/phone/documents'
import { listen, outlastRewriting } from './documents/listeners'
import { selectedText } from './documents/selected-text'
import { createStorage, define } from './documents/storage'
import { speakToWindow } from './documents/window-port'

declare global {
  interface Window {
    /** By this a document knows that it is shown on a phone. */
    __orvaDocBridge?: true
  }
}

window.__orvaDocBridge = true
// No policy keeps these from the network.
for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name)

outlastRewriting()

const tell: (message: PhoneDocMessage) => void = speakToWindow()
/** The document's folder: "/doc/", its token and "/". */
const base = `${location.pathname.split('/', 3).join('/')}/`

// What the phone has kept of this page comes in the address, in place of the page's own fragment.
const SEED = '#seed='
let kept: Record<string, string> = {}
let isSeeded = false
let ownHash = location.hash
if (location.hash.startsWith(SEED)) {
  const [seed = '', hash = ''] = location.hash.slice(SEED.length).split('&hash=')
  try {
    const texts = Object.entries(JSON.parse(decodeURIComponent(seed)) ?? {}).map(([key, value]) => [
      key,
      String(value),
    ])
    ownHash = decodeURIComponent(hash)
    kept = Object.fromEntries(texts)
    isSeeded = true
    history.replaceState(null, '', location.pathname + location.search + ownHash)
  } catch {
    // Somebody else's fragment.
  }
}
listen('hashchange', () => {
  // Only the fragment differs, so the browser loads nothing by itself.
  if (location.hash.startsWith(SEED)) location.reload()
})

define(window, 'localStorage', {
  value: createStorage(kept, all => tell({ type: 'doc-store', value: JSON.stringify(all) })),
})
define(window, 'sessionStorage', { value: createStorage() })
define(document, 'cookie', { get: () => '', set: () => {} })

// Comments: what the page copies or saves goes to the session.
type Via = Extract<PhoneDocMessage, { type: 'doc-comment' }>['via']

function comment(text: string, via: Via): void {
  if (text.trim() === '') return
  tell({ type: 'doc-comment', text, via })
  // It says to paste into the terminal.
  setTimeout(() => document.getElementById('guide')?.classList.remove('on'))
}

define(navigator, 'clipboard', {
  value: {
    writeText: async (text: unknown) => comment(String(text), 'clipboard'),
  },
})

const runCommand = document.execCommand
document.execCommand = function (this: Document, command: string, ...rest) {
  if (String(command).toLowerCase() !== 'copy') return runCommand.call(this, command, ...rest)
  comment(selectedText(), 'execCommand')
  return true
}

const blobs = new Map<string, Blob>()
const createObjectUrl = URL.createObjectURL
URL.createObjectURL = (source: Blob | MediaSource) => {
  const url = createObjectUrl.call(URL, source)
  if (source instanceof Blob) blobs.set(url, source)
  return url
}

/** Whether the link saves something of the page's own making, which becomes a comment instead. */
function takesSaved(link: HTMLAnchorElement): boolean {
  const blob = link.hasAttribute('download') ? blobs.get(link.href) : undefined
  if (!blob) return false
  void blob.text().then(text => comment(text, 'download'))
  return true
}

const clickLink = HTMLAnchorElement.prototype.click
HTMLAnchorElement.prototype.click = function (this: HTMLAnchorElement) {
  // One in the page is caught by the listener below.
  if (this.isConnected || !takesSaved(this)) clickLink.call(this)
}

// Links stay in the folder, or are opened by the page around.
listen(
  'click',
  event => {
    const link = event.target instanceof Element && event.target.closest('a[href], area[href]')
    if (!(link instanceof HTMLAnchorElement || link instanceof HTMLAreaElement)) return
    const written = link.getAttribute('href') ?? ''
    if (link instanceof HTMLAnchorElement && takesSaved(link)) return event.preventDefault()
    if (written.startsWith('#')) {
      event.preventDefault()
      location.replace(written)
      return
    }
    const url = addressOf(written)
    if (url) follow(url, event)
    else event.preventDefault()
  },
  { capture: true },
)

/** Not every phone's browser has `URL.canParse`. */
function addressOf(written: string): URL | null {
  try {
    return new URL(written, document.baseURI)
  } catch {
    return null
  }
}

function follow(url: URL, event: Event): void {
  const isHere = url.host === location.host && /^https?:$/.test(url.protocol)
  const isPage = /\.html?$/i.test(url.pathname)
  // Another file of the folder, such as a picture.
  if (isHere && url.pathname.startsWith(base) && !isPage) return
  event.preventDefault()
  if (isHere && url.pathname.startsWith(base)) location.replace(url)
  else if (isHere || url.protocol === 'file:') openFile(url.pathname)
  else if (/^(?:https?|mailto):$/.test(url.protocol)) tell({ type: 'doc-link', url: url.href })
}

function openFile(pathname: string): void {
  try {
    tell({ type: 'doc-open', path: decodeURIComponent(pathname) })
  } catch {
    // It names no file.
  }
}

// What didn't load.
const LOADED = new Set(['IMG', 'LINK', 'SCRIPT', 'SOURCE', 'VIDEO', 'AUDIO'])
let missing = 0
let isMissingTold = true
listen(
  'error',
  ({ target }) => {
    if (!(target instanceof Element) || !LOADED.has(target.tagName.toUpperCase())) return
    missing++
    if (!isMissingTold) return
    isMissingTold = false
    setTimeout(() => {
      isMissingTold = true
      tell({ type: 'doc-missing', count: missing })
    }, 200)
  },
  { capture: true },
)

// The phone's keyboard takes away half of the height, and the page must not be drawn anew for that.
let width = innerWidth
let fullHeight = innerHeight
let covering: [HTMLElement, string][] = []

const typingField = (): HTMLElement | null => {
  const field = document.activeElement
  const isField =
    field instanceof HTMLElement && (field.matches('input, textarea, select') || field.isContentEditable)
  return isField ? field : null
}

function showCovering(): void {
  for (const [element, visibility] of covering) element.style.visibility = visibility
  covering = []
}

/** Brings the field into sight and takes away what stands still in front of it. */
function uncover(field: HTMLElement): void {
  showCovering()
  field.scrollIntoView({ block: 'center' })
  const box = field.getBoundingClientRect()
  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    if (!/^(?:fixed|sticky)$/.test(getComputedStyle(element).position)) continue
    if (element.contains(field) || field.contains(element)) continue
    const other = element.getBoundingClientRect()
    const overlaps =
      other.left < box.right && other.right > box.left && other.top < box.bottom && other.bottom > box.top
    if (!overlaps) continue
    covering.push([element, element.style.visibility])
    element.style.visibility = 'hidden'
  }
}

listen(
  'resize',
  event => {
    const field = typingField()
    if (innerWidth !== width || !field) {
      width = innerWidth
      fullHeight = innerHeight
      showCovering()
      return
    }
    event.stopImmediatePropagation()
    if (innerHeight < fullHeight) uncover(field)
    else showCovering()
  },
  { capture: true },
)
listen('focusin', () => {
  const field = typingField()
  if (field && innerHeight < fullHeight) uncover(field)
})
listen('focusout', () => setTimeout(() => typingField() ?? showCovering()))

// The buttons of the kits that agents write such pages with.
const KIT_BUTTONS = '#eli5-fb-copy, #btn-copy, #hfk-copy, #pf-copy'
function nameButtons(): void {
  for (const button of document.querySelectorAll(KIT_BUTTONS)) button.textContent = 'Send to session'
}

function tellReady(): void {
  let path = location.pathname.slice(base.length)
  try {
    path = decodeURIComponent(path)
  } catch {
    // As it is, then.
  }
  tell({ type: 'doc-ready', title: document.title, path, seeded: isSeeded, hash: ownHash })
}

tellReady()
listen('DOMContentLoaded', () => {
  nameButtons()
  tellReady()
  if (!isSeeded || ownHash.length < 2) return
  // The browser looked for its place while another fragment stood there.
  document.getElementById(decodeURIComponent(ownHash.slice(1)))?.scrollIntoView()
})
listen('load', nameButtons)
