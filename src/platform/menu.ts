import type { AppWindow } from './app-window'
import type { MenuView } from './dialog-views'
import type { Dialogs } from './dialogs'
import type { WindowLayer } from './windows'

/** An item of a menu; a separator has nothing but its type. */
export type MenuItem =
  | { type: 'separator' }
  /** What every application has. */
  | { role: StandardItem }
  | {
      id?: string
      label: string
      /** Such as "CmdOrCtrl+W". */
      accelerator?: string
      enabled?: boolean
      click?(focused: AppWindow | null): void
    }

export type StandardItem = keyof typeof STANDARD_LABELS

export interface MenuSection {
  label: string
  items: MenuItem[]
}

const STANDARD_LABELS = {
  about: 'About Orvane',
  services: 'Services',
  hide: 'Hide Orvane',
  hideOthers: 'Hide Others',
  unhide: 'Show All',
  quit: 'Quit Orvane',
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select All',
  minimize: 'Minimize',
  togglefullscreen: 'Toggle Full Screen',
}
/** Those whose keys the browser would take for itself. */
const STANDARD_ACCELERATORS: Partial<Record<StandardItem, string>> = {
  hide: 'CmdOrCtrl+H',
  quit: 'CmdOrCtrl+Q',
}
/** Only the system itself could do these. */
const NOT_HERE: StandardItem[] = ['services', 'hideOthers']

const EDIT_COMMANDS: Partial<Record<StandardItem, string>> = {
  undo: 'undo',
  redo: 'redo',
  cut: 'cut',
  copy: 'copy',
  paste: 'paste',
  selectAll: 'selectAll',
}

/** The application menu. It stays hidden; F10 shows it over the window in front. */
export class ApplicationMenu {
  private sections: MenuSection[] = []

  constructor(
    private readonly windows: WindowLayer,
    private readonly dialogs: Dialogs,
    private readonly application: { name: string; version: string; isMac: boolean; quit(): void },
  ) {}

  set(sections: MenuSection[]): void {
    this.sections = sections
  }

  /** Clicks an item by its id, its standard name or its label. Answers false when there is none to click. */
  click(wanted: string): boolean {
    const item = this.sections
      .flatMap(section => section.items)
      .find(one => nameOf(one) === wanted || labelOf(one) === wanted)
    if (!item || !isEnabled(item)) return false
    const focused = this.windows.focused()
    if ('role' in item) this.runStandard(item.role, focused)
    else if ('label' in item) item.click?.(focused)
    return true
  }

  /** The key was left alone by the page. Only macOS hands such keys to the menu. */
  pressed(accelerator: string): boolean {
    const item = this.sections
      .flatMap(section => section.items)
      .find(item => acceleratorOf(item) === accelerator)
    return item ? this.click(nameOf(item)) : false
  }

  async popUp(): Promise<void> {
    const view: MenuView = {
      kind: 'menu',
      sections: this.sections.map(({ label, items }) => ({
        label,
        items: items.map(item => ({
          id: 'type' in item ? null : nameOf(item),
          label: labelOf(item),
          shortcut: this.application.isMac ? acceleratorOf(item).replace('CmdOrCtrl+', '⌘') : '',
          enabled: isEnabled(item),
        })),
      })),
    }
    const chosen = await this.dialogs.ask<string | null>(view, action => {
      if (action.do === 'click') return { answer: action.item }
      return { answer: null }
    })
    if (chosen) this.click(chosen)
  }

  private runStandard(role: StandardItem, focused: AppWindow | null): void {
    const { name, version } = this.application
    const command = EDIT_COMMANDS[role]
    if (command) sendEditCommand(focused, command)
    else if (role === 'quit') this.application.quit()
    else if (role === 'about')
      void this.dialogs.messageBox({ type: 'info', title: name, message: `Version ${version}` })
    else if (role === 'minimize') focused?.setBounds({ windowState: 'minimized' })
    else if (role === 'togglefullscreen') focused?.toggleFullScreen()
    else if (role === 'hide') for (const window of this.windows.all()) window.hide()
    else if (role === 'unhide') for (const window of this.windows.all()) window.show()
  }
}

function sendEditCommand(window: AppWindow | null, command: string): void {
  // The browser runs an editing command that comes along with a key event; this one stands for no key.
  window
    ?.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
    .catch(error => console.error(`[menu] ${command}:`, error))
}

const nameOf = (item: MenuItem): string => {
  if ('role' in item) return item.role
  return 'label' in item ? (item.id ?? item.label) : ''
}

const labelOf = (item: MenuItem): string => {
  if ('role' in item) return STANDARD_LABELS[item.role]
  return 'label' in item ? item.label : ''
}

function acceleratorOf(item: MenuItem): string {
  if ('role' in item) return STANDARD_ACCELERATORS[item.role] ?? ''
  return 'label' in item ? (item.accelerator ?? '') : ''
}

function isEnabled(item: MenuItem): boolean {
  if ('role' in item) return !NOT_HERE.includes(item.role)
  return 'label' in item && item.enabled !== false
}
