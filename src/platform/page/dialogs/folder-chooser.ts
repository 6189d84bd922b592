import type { DialogAction, FolderView } from '../../dialog-views'
import { button, element, formFor, iconButton } from './elements'

const byName = new Intl.Collator(undefined, { numeric: true }).compare
const ROWS_AT_ONCE = 500

/**
 * The path names what the main button takes. Enter goes to the folder that it names, whether it was typed or picked in
 * the list; where that folder is open already, Enter takes it, unless the person has not yet gone anywhere.
 */
export class FolderChooser {
  readonly content = element('div')
  private readonly path = element('input', { className: 'field', spellcheck: false, ariaLabel: 'Path' })
  private readonly problem = element('p', { className: 'field-note' })
  /** The browser's own list brings the keys: arrows and letters find a folder, Enter submits the form. */
  private list = element('select', { size: 2, ariaLabel: 'Folders' })
  private readonly noFolders = element('p', { className: 'empty' }, 'There are no folders in here.')
  private readonly namePrompt: NamePrompt
  /** The folder that is open was not the person's choice. */
  private isAtStart = true

  constructor(
    private view: FolderView,
    private readonly tell: (action: DialogAction) => void,
  ) {
    this.namePrompt = new NamePrompt(name => {
      this.isAtStart = false
      tell({ do: 'create', name })
    })
    this.list.toggleAttribute('autofocus', true)
    const list = element('div', { className: 'list' }, this.list, this.noFolders)
    list.addEventListener('change', () => {
      this.path.value = this.pathOf(this.list.value)
    })
    list.addEventListener('dblclick', ({ target }) => {
      if (target instanceof HTMLOptionElement) this.visit(this.path.value)
    })

    const form = formFor(() => {
      if (this.path.value !== this.view.folder) this.visit(this.path.value)
      else if (!this.isAtStart) this.choose()
    }, 'folders')
    form.append(
      element('h1', { className: 'dialog-title' }, view.title),
      element(
        'div',
        { className: 'place' },
        this.path,
        iconButton('Parent folder', 'up', () => this.visit(this.pathOf('..'))),
        iconButton('Home folder', 'home', () => this.visit('~')),
      ),
      this.problem,
      list,
      element(
        'div',
        { className: 'dialog-buttons' },
        button('New Folder…', () => this.namePrompt.open(this.view.folder)),
        element('span', { className: 'space' }),
        button('Cancel', () => tell({ do: 'cancel' })),
        button(view.buttonLabel, () => this.choose(), 'primary'),
      ),
    )
    this.content.append(form, this.namePrompt.dialog)
    this.showFolders()
    this.update(view)
  }

  /** What was typed stays until it has worked. */
  update(view: FolderView): void {
    const { problem } = view
    this.view = view
    if (problem?.with === 'name') {
      this.namePrompt.explain(problem.text)
      return
    }
    this.problem.textContent = problem?.text ?? ''
    this.path.ariaInvalid = String(problem !== undefined)
    if (problem) return
    this.showFolders()
    if (this.namePrompt.dialog.open) {
      this.namePrompt.dialog.close()
      this.list.focus()
    }
  }

  /** As in the desktops' own dialogs, a "/" or "~" that is about to be typed begins a path. */
  beginPath(): void {
    if (this.list.matches(':focus')) this.path.select()
  }

  private showFolders(): void {
    const { folder, folders } = this.view
    this.path.value = folder
    // A new list, since the old one still waits for more letters of the name that was typed in it.
    const list = this.list.cloneNode() as HTMLSelectElement
    const hadKeyboard = this.list.matches(':focus')
    this.list.replaceWith(list)
    this.list = list
    if (hadKeyboard) list.focus()
    void this.fill(list, folders.sort(byName))
    this.noFolders.hidden = folders.length > 0
  }

  /** Thousands of folders at once would hold up the page. */
  private async fill(list: HTMLSelectElement, names: string[]): Promise<void> {
    for (let start = 0; start < names.length && list === this.list; start += ROWS_AT_ONCE) {
      const rows = names.slice(start, start + ROWS_AT_ONCE)
      list.append(...rows.map(name => element('option', { value: name }, name)))
      await new Promise(requestAnimationFrame)
    }
  }

  private pathOf(name: string): string {
    const { folder } = this.view
    return `${folder === '/' ? '' : folder}/${name}`
  }

  private visit(path: string): void {
    this.isAtStart = false
    this.tell({ do: 'visit', path })
  }

  private choose(): void {
    this.tell({ do: 'choose', path: this.path.value })
  }
}

/** Lies over the folder chooser and asks for the name of a new folder. */
class NamePrompt {
  readonly dialog = element('dialog')
  private readonly title = element('h1', { className: 'dialog-title' })
  private readonly name = element('input', { className: 'field', spellcheck: false, ariaLabel: 'Name' })
  private readonly problem = element('p', { className: 'field-note' })

  constructor(create: (name: string) => void) {
    const form = formFor(() => create(this.name.value))
    form.append(
      this.title,
      this.name,
      this.problem,
      element(
        'div',
        { className: 'dialog-buttons' },
        element('span', { className: 'space' }),
        button('Cancel', () => this.dialog.close()),
        button('Create Folder', () => create(this.name.value), 'primary'),
      ),
    )
    this.dialog.append(form)
  }

  open(parent: string): void {
    const place = parent.slice(parent.lastIndexOf('/') + 1)
    this.title.textContent = place ? `New folder in “${place}”` : 'New folder'
    this.dialog.ariaLabel = this.title.textContent
    this.name.value = ''
    this.explain('')
    this.dialog.showModal()
  }

  /** Says why it can't be made, under the name that was typed. */
  explain(problem: string): void {
    this.problem.textContent = problem
    this.name.ariaInvalid = String(problem !== '')
  }
}
