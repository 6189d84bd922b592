/**
 * Message boxes, the folder picker and the application menu, drawn over a page of the application or in a window
 * of their own. This runs apart from the page's code, which can neither see nor answer them. It listens to no
 * keys: focus, Enter, Esc and Tab work as the browser's own elements have them.
 */
import type { DialogAction, DialogView, FolderView, MenuView, MessageView } from '../dialog-views'

declare global {
  interface Window {
    __orvaneDialog?: (text: string) => void
    orvaneDialogs?: { show(view: DialogView): void; hide(): void }
  }
}

const STYLE = `
  :host { all: initial; color-scheme: dark }
  dialog {
    box-sizing: border-box; max-width: calc(100vw - 32px); max-height: calc(100vh - 32px); padding: 0;
    border: 1px solid #ffffff24; border-radius: 12px; background: #24262c; color: #e9eaee;
    font: 13px/1.5 -apple-system, BlinkMacSystemFont, Inter, 'Segoe UI', Cantarell, 'Noto Sans', 'Liberation Sans', sans-serif; box-shadow: 0 24px 64px rgb(0 0 0 / .55);
    animation: rise 120ms ease-out;
  }
  dialog::backdrop { background: rgb(0 0 0 / .45) }
  @keyframes rise { from { opacity: 0; transform: translateY(4px) } }
  @media (prefers-reduced-motion: reduce) { dialog { animation: none } }
  form { display: flex; flex-direction: column; gap: 12px; padding: 20px; width: 480px; max-width: 100%; box-sizing: border-box }
  .folders form { width: 520px }
  h1 { margin: 0; font-size: 14px; font-weight: 600 }
  p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere }
  .detail { color: #a6a9b4 }
  .problem { color: #f2828b }
  .heading { display: flex; gap: 12px; align-items: center }
  .heading img { width: 40px; height: 40px }
  .row { display: flex; gap: 8px; justify-content: flex-end; flex-wrap: wrap; margin-top: 4px }
  .row .left { margin-right: auto }
  button, input, select { font: inherit; color: inherit; border: 1px solid #ffffff24; border-radius: 6px; background: #2d2f36 }
  button { padding: 5px 14px; cursor: default }
  button:hover { background: #383b43 }
  button.default { background: #3d6be0; border-color: #3d6be0; color: #fff }
  button.default:hover { background: #4a78ec }
  :focus-visible { outline: 2px solid #7fa6ff; outline-offset: 1px }
  input { padding: 5px 8px; background: #0f1013; min-width: 0; flex: 1 }
  select { width: 100%; height: 260px; background: #0f1013; padding: 4px }
  option { padding: 3px 6px; border-radius: 4px }
  .menu { padding: 6px; min-width: 260px; margin: 8px auto auto 8px }
  .menu h2 { margin: 8px 10px 2px; font-size: 11px; font-weight: 500; color: #a6a9b4 }
  .menu button { display: flex; justify-content: space-between; gap: 24px; width: 100%; padding: 4px 10px; border: 0; background: none; text-align: left }
  .menu button:hover, .menu button:focus-visible { background: #3d6be0; color: #fff; outline: none }
  .menu button:disabled { opacity: .45; background: none }
  .menu hr { border: 0; border-top: 1px solid #ffffff24; margin: 5px 8px }
  .menu span:last-child { opacity: .7 }
`

let host: HTMLElement | null = null
let dialog: HTMLDialogElement | null = null

const tell = (action: DialogAction) => window.__orvaneDialog?.(JSON.stringify(action))

window.orvaneDialogs = {
  show(view) {
    if (!host || !dialog) {
      host = document.createElement('orvane-dialog')
      const root = host.attachShadow({ mode: 'closed' })
      const style = document.createElement('style')
      style.textContent = STYLE
      dialog = document.createElement('dialog')
      dialog.addEventListener('cancel', event => {
        event.preventDefault()
        tell({ do: 'cancel' })
      })
      root.append(style, dialog)
      document.documentElement.append(host)
    }
    dialog.className = view.kind === 'menu' ? 'menu' : view.kind === 'folder' ? 'folders' : ''
    dialog.replaceChildren(draw(view))
    if (!dialog.open) dialog.showModal()
    dialog.querySelector<HTMLElement>('[autofocus]')?.focus()
  },
  hide() {
    dialog?.close()
    host?.remove()
    host = dialog = null
  },
}

function draw(view: DialogView): Node {
  if (view.kind === 'message') return drawMessage(view)
  return view.kind === 'folder' ? drawFolder(view) : drawMenu(view)
}

function drawMessage(view: MessageView): Node {
  const form = element('form')
  const heading = element('div', { className: 'heading' })
  if (view.icon) heading.append(element('img', { src: view.icon, alt: '' }))
  heading.append(element('h1', { textContent: view.title || view.message }))
  form.append(heading)
  if (view.title) form.append(element('p', { textContent: view.message }))
  if (view.detail) form.append(element('p', { className: 'detail', textContent: view.detail }))
  const row = element('div', { className: 'row' })
  view.buttons.forEach((label, index) => {
    const isDefault = index === view.defaultId
    const button = element('button', {
      type: 'button',
      textContent: label,
      className: isDefault ? 'default' : '',
    })
    button.toggleAttribute('autofocus', isDefault)
    button.addEventListener('click', () => tell({ do: 'press', button: index }))
    row.append(button)
  })
  form.append(row)
  return form
}

function drawFolder(view: FolderView): Node {
  const form = element('form')
  const path = element('input', { value: view.folder, spellcheck: false, ariaLabel: 'Folder' })
  const list = element('select', { size: 12, ariaLabel: 'Folders' })
  const upwards = '..'
  for (const name of [...(view.folder === '/' ? [] : [upwards]), ...view.folders]) {
    list.append(element('option', { value: name, textContent: name === upwards ? 'Parent folder' : name }))
  }
  const under = (name: string) => `${view.folder === '/' ? '' : view.folder}/${name}`
  const visit = (name: string) => {
    const parent = view.folder.slice(0, view.folder.lastIndexOf('/')) || '/'
    tell({ do: 'visit', path: name === upwards ? parent : under(name) })
  }
  list.addEventListener('dblclick', () => list.value && visit(list.value))
  list.toggleAttribute('autofocus', true)

  const row = element('div', { className: 'row' })
  const buttonOf = (label: string, action: () => void, className = '') => {
    const button = element('button', { type: 'button', textContent: label, className })
    button.addEventListener('click', action)
    row.append(button)
  }
  if (view.canCreate) {
    buttonOf(
      'New Folder',
      () => {
        const name = element('input', {
          placeholder: 'Name of the new folder',
          ariaLabel: 'Name of the new folder',
        })
        const create = element('form', { className: 'inline' })
        create.append(name)
        create.addEventListener('submit', event => {
          event.preventDefault()
          tell({ do: 'create', name: name.value })
        })
        form.replaceWith(create)
        name.focus()
      },
      'left',
    )
  }
  buttonOf('Open', () => (list.value ? visit(list.value) : tell({ do: 'visit', path: path.value })))
  buttonOf('Cancel', () => tell({ do: 'cancel' }))
  const choose = () => {
    const typed = path.value !== view.folder
    const picked = list.value && list.value !== upwards ? under(list.value) : view.folder
    tell({ do: 'choose', path: typed ? path.value : picked })
  }
  buttonOf(view.buttonLabel, choose, 'default')

  // Enter in the field or the list opens what is named there.
  form.addEventListener('submit', event => {
    event.preventDefault()
    tell({ do: 'visit', path: path.value })
  })
  const field = element('div', { className: 'heading' })
  field.append(path)
  form.append(element('h1', { textContent: view.title }), field)
  if (view.problem) form.append(element('p', { className: 'problem', textContent: view.problem }))
  form.append(list, row)
  return form
}

function drawMenu(view: MenuView): Node {
  const menu = document.createDocumentFragment()
  for (const section of view.sections) {
    menu.append(element('h2', { textContent: section.label }))
    for (const item of section.items) {
      if (item.id === null) {
        menu.append(element('hr'))
        continue
      }
      const id = item.id
      const button = element('button', { type: 'button', disabled: !item.enabled })
      button.append(
        element('span', { textContent: item.label }),
        element('span', { textContent: item.shortcut }),
      )
      button.addEventListener('click', () => tell({ do: 'click', item: id }))
      menu.append(button)
    }
  }
  return menu
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
): HTMLElementTagNameMap[Name] {
  return Object.assign(document.createElement(name), properties)
}
