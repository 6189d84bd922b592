/**
 * In every document that a window shows, before the document's own code: gives it a place to keep things, tells when comments
 * in it would get lost, and follows its links to other documents.
 */
import { DOC_PREVIEW_MESSAGE, DOC_RELOAD_MESSAGE, type DocPreviewMessage } from '../../shared/documents'
import { listen, outlastRewriting } from './documents/listeners'
import { selectedText } from './documents/selected-text'
import { createStorage, define } from './documents/storage'
import { speakToWindow } from './documents/window-port'

type Told<Message> = Message extends unknown ? Omit<Message, 'type'> : never
outlastRewriting()
const speak = speakToWindow()
const tell = (message: Told<DocPreviewMessage>) => speak({ type: DOC_PREVIEW_MESSAGE, ...message })

define(window, 'localStorage', { value: createStorage() })
define(window, 'sessionStorage', { value: createStorage() })
define(document, 'cookie', { get: () => '', set: () => {} })

// What the person wrote. The words never leave the page, only whether there are any.
const written = new Map<Element, string>()
/** From fields that the page has emptied or filled anew since, as it does with a comment that is saved. */
let saved: string[] = []
let isDirty = false
// Whatever the page before it in the frame said.
tell({ dirty: false })

const NO_TEXT = 'button submit reset checkbox radio range file image color hidden'.split(' ')

function editableAt(event: Event): HTMLElement | null {
  const [target] = event.composedPath()
  if (!event.isTrusted || !(target instanceof HTMLElement)) return null
  const isField =
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLInputElement && !NO_TEXT.includes(target.type)) ||
    target.isContentEditable
  return isField ? target : null
}

const textOf = (element: HTMLElement) =>
  element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement
    ? element.value
    : (element.textContent ?? '')

const comparable = (text: string) => text.replace(/\s+/g, ' ').trim()

function tellDirty(): void {
  const now = [...written.values(), ...saved].some(text => comparable(text) !== '')
  if (now !== isDirty) tell({ dirty: now })
  isDirty = now
}

function noteCopied(copied: string): void {
  const taken = comparable(copied)
  const isLeft = (text: string) => !taken.includes(comparable(text))
  saved = saved.filter(isLeft)
  for (const [element, text] of written) if (!isLeft(text)) written.delete(element)
  tellDirty()
}

listen(
  'beforeinput',
  event => {
    const element = editableAt(event)
    const text = element ? written.get(element) : undefined
    if (!element || text === undefined || text === textOf(element)) return
    saved.push(text)
    written.delete(element)
  },
  { capture: true },
)
listen(
  'input',
  event => {
    const element = editableAt(event)
    if (!element) return
    written.set(element, textOf(element))
    tellDirty()
  },
  { capture: true },
)
// Last of all, when the page has said what is to be copied.
listen('copy', event => {
  if (!event.isTrusted) return
  noteCopied(event.defaultPrevented ? (event.clipboardData?.getData('text/plain') ?? '') : selectedText())
})
const { clipboard } = navigator
if (clipboard) {
  const writeText = clipboard.writeText.bind(clipboard)
  define(clipboard, 'writeText', {
    value: async (text: string) => {
      await writeText(text)
      noteCopied(String(text))
    },
  })
}

/** The frame's name is all that it keeps when its page is read anew. */
const READ_AT = 'orvane-read-at '
listen('message', ({ source, data }) => {
  if (source !== parent || data !== DOC_RELOAD_MESSAGE) return
  window.name = `${READ_AT}${scrollY}`
  location.reload()
})
if (window.name.startsWith(READ_AT)) {
  const top = Number(window.name.slice(READ_AT.length))
  window.name = ''
  listen('load', () => scrollTo(0, top))
}

// Links lead to other documents of the folder, and nowhere else.
listen(
  'click',
  event => {
    const link = event.target instanceof Element && event.target.closest('[href]')
    const written = link ? link.getAttribute('href') : null
    if (written === null || written.startsWith('#')) return
    event.preventDefault()
    if (!URL.canParse(written, document.baseURI)) return
    const { origin, pathname } = new URL(written, document.baseURI)
    if (origin !== location.origin || !/\.html?$/i.test(pathname)) return
    try {
      tell({ open: decodeURIComponent(pathname.slice(1)) })
    } catch {
      // It names no file.
    }
  },
  { capture: true },
)
