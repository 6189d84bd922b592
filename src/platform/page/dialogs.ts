/**
 * Message boxes, the folder chooser and the application menu, drawn over a page of the application or in a window
 * of their own. This runs apart from the page's code, which can neither see nor answer them. It hears no keys, since
 * they are kept from everything in the page: focus, Enter, Esc and Tab, arrows and letters work as the browser's own
 * elements have them. Only that a path begins, the frame guard tells.
 */
import letters from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline'
import tokens from '../../shared/design/tokens.css?inline'
import { APP_ORIGIN } from '../addresses'
import type { DialogAction, DialogView, FolderView } from '../dialog-views'
import style from './dialogs/dialogs.css?inline'
import { element } from './dialogs/elements'
import { FolderChooser } from './dialogs/folder-chooser'
import { drawMenu } from './dialogs/menu'
import { drawMessageBox } from './dialogs/message-box'
import { hearOtherWorld } from './guard/between-worlds'

declare global {
  interface Window {
    __orvaneDialog?: (text: string) => void
    orvaneDialogs?: {
      /** Answers how large a window of the dialog's own should be. */
      show(id: number, view: DialogView): Promise<{ width: number; height: number }>
      hide(): void
    }
  }
}

interface Drawn {
  content: Node
  /** Shows a later state and keeps what the person was doing. */
  update?(view: FolderView): void
  beginPath?(): void
}

const tell = (action: DialogAction) => window.__orvaneDialog?.(JSON.stringify({ id: shown?.id, action }))

/** A window that was opened for dialogs has no page, and none of its fonts. */
const isAlone = location.origin !== APP_ORIGIN
if (isAlone) document.fonts.add(new FontFace('Inter Variable', `url(${letters})`, { weight: '100 900' }))

let host: HTMLElement | null = null
let dialog = element('dialog')
let shown: ({ id: number } & Drawn) | null = null

window.orvaneDialogs = {
  async show(id, view) {
    if (!host) openDialog()
    if (shown?.id === id && shown.update && view.kind === 'folder') {
      shown.update(view)
    } else {
      shown = { id, ...draw(view) }
      dialog.className = view.kind
      sayWhatFor(view)
      dialog.replaceChildren(shown.content)
      dialog.querySelector<HTMLElement>('[autofocus]')?.focus()
    }
    await document.fonts.ready
    return {
      width: dialog.offsetWidth + outerWidth - innerWidth,
      height: dialog.offsetHeight + outerHeight - innerHeight,
    }
  },
  hide() {
    // Gives the keyboard back to what had it.
    dialog.close()
    host?.remove()
    host = shown = null
  },
}

hearOtherWorld('orvane:path-key', () => shown?.beginPath?.())

function openDialog(): void {
  dialog = element('dialog')
  dialog.addEventListener('cancel', event => {
    event.preventDefault()
    tell({ do: 'cancel' })
  })
  keepKeyboardInside()
  host = element('orvane-dialog' as 'div', { className: isAlone ? 'alone' : '' })
  const root = host.attachShadow({ mode: 'closed' })
  root.append(element('style', {}, tokens.replaceAll(':root', ':host'), style), dialog)
  document.documentElement.append(host)
  dialog.showModal()
}

/** A press beside its buttons would leave the keyboard nowhere, and Enter would do nothing. */
function keepKeyboardInside(): void {
  let holder: EventTarget | null = null
  dialog.addEventListener('focusin', ({ target }) => {
    if (target !== dialog) holder = target
  })
  dialog.addEventListener('pointerup', () => {
    if (dialog.matches(':focus') || !dialog.matches(':focus-within')) (holder as HTMLElement | null)?.focus()
  })
}

/** Screen readers read this as the dialog comes, and then where the keyboard is. */
function sayWhatFor(view: DialogView): void {
  dialog.role = view.kind === 'message' ? 'alertdialog' : 'dialog'
  if (view.kind === 'message') {
    const [name, ...others] = [view.title, view.message, view.detail].filter(Boolean)
    dialog.ariaLabel = name!
    dialog.ariaDescription = others.join(' ')
  } else dialog.ariaLabel = view.kind === 'folder' ? view.title : 'Menu'
}

function draw(view: DialogView): Drawn {
  if (view.kind === 'message') return { content: drawMessageBox(view, tell) }
  if (view.kind === 'menu') return { content: drawMenu(view, tell) }
  const chooser = new FolderChooser(view, tell)
  return {
    content: chooser.content,
    update: next => chooser.update(next),
    beginPath: () => chooser.beginPath(),
  }
}
