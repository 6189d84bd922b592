import { mkdirSync, readdirSync, statSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import type { AppWindow } from './app-window'
import type { DialogAction, DialogView, FolderView, MessageView } from './dialog-views'
import type { WindowLayer } from './windows'

export interface MessageBoxOptions {
  type?: MessageView['type']
  title?: string
  message: string
  detail?: string
  buttons?: string[]
  /** What Enter picks; the first by default. */
  defaultId?: number
  /** What Esc picks; the last by default. */
  cancelId?: number
  /** A picture as a data URL. */
  icon?: string
}

export interface FolderPickerOptions {
  title?: string
  buttonLabel?: string
  defaultPath?: string
  canCreateFolders?: boolean
}

/** An open dialog, as the test channel lists and answers it. */
export interface OpenDialog {
  view: DialogView
  act(action: DialogAction): void
}

/** Message boxes and the folder picker: over the window in front, or in a window of their own. */
export class Dialogs {
  /** The last one is on top and gets what the person does; the others wait below it. */
  readonly open: OpenDialog[] = []
  private readonly stage: DialogStage

  constructor(
    windows: WindowLayer,
    script: string,
    private readonly homeFolder: string,
  ) {
    this.stage = new DialogStage(windows, script, action => this.open.at(-1)?.act(action))
  }

  /** The application ends: nobody waits for answers any more. */
  dismissAll(): void {
    this.open.length = 0
    this.stage.show(null)
  }

  /** Answers the index of the button that was pressed. */
  async messageBox(options: MessageBoxOptions): Promise<number> {
    const buttons = options.buttons?.length ? options.buttons : ['OK']
    const view: MessageView = {
      kind: 'message',
      type: options.type ?? 'none',
      title: options.title ?? '',
      message: options.message,
      detail: options.detail ?? '',
      buttons,
      defaultId: options.defaultId ?? 0,
      cancelId: options.cancelId ?? buttons.length - 1,
      icon: options.icon,
    }
    return this.ask<number>(view, action => {
      if (action.do === 'press') return { answer: action.button }
      return action.do === 'cancel' ? { answer: view.cancelId } : { show: view }
    })
  }

  /** Answers the chosen folder, or null when the person thought better of it. */
  async pickFolder(options: FolderPickerOptions = {}): Promise<string | null> {
    const view: FolderView = {
      kind: 'folder',
      title: options.title ?? 'Choose a folder',
      buttonLabel: options.buttonLabel ?? 'Choose',
      canCreate: options.canCreateFolders ?? true,
      ...listFolder(options.defaultPath ?? this.homeFolder, this.homeFolder),
    }
    return this.ask<string | null>(view, action => {
      if (action.do === 'cancel') return { answer: null }
      if (action.do === 'choose') {
        const path = expand(action.path, this.homeFolder)
        if (isFolder(path)) return { answer: path }
        return { show: { ...view, problem: `There is no folder ${path}` } }
      }
      if (action.do === 'visit')
        Object.assign(view, { problem: undefined }, listFolder(action.path, this.homeFolder, view))
      if (action.do === 'create') Object.assign(view, createFolder(view, action.name))
      return { show: view }
    })
  }

  /** Shows a view until `decide` has an answer. */
  ask<Answer>(
    view: DialogView,
    decide: (action: DialogAction) => { answer: Answer } | { show: DialogView },
  ): Promise<Answer> {
    return new Promise(resolve => {
      const dialog: OpenDialog = {
        view,
        act: action => {
          const decision = decide(action)
          if ('answer' in decision) {
            this.open.splice(this.open.indexOf(dialog), 1)
            resolve(decision.answer)
          } else {
            dialog.view = decision.show
          }
          this.stage.show(this.open.at(-1)?.view ?? null)
        },
      }
      this.open.push(dialog)
      this.stage.show(view)
    })
  }
}

/** A window that dialogs are drawn in, as long as it can show them. */
interface DialogPlace {
  window: AppWindow
  contextId: number
  /** Ends the drawing there. */
  leave(): void
}

const PAGE_ENDS = ['navigated', 'gone', 'closed'] as const

/** Draws one dialog at a time, and draws it again elsewhere when its page goes away before there is an answer. */
class DialogStage {
  private view: DialogView | null = null
  private place: Promise<DialogPlace> | null = null

  constructor(
    private readonly windows: WindowLayer,
    private readonly script: string,
    private readonly heard: (action: DialogAction) => void,
  ) {}

  show(view: DialogView | null): void {
    this.view = view
    if (view) this.place ??= this.findPlace()
    const place = this.place
    if (!place) return
    if (!view) this.place = null
    place
      .then(async ({ window, contextId, leave }) => {
        if (!view) leave()
        else {
          const expression = `orvaneDialogs.show(${JSON.stringify(view)})`
          await window.send('Runtime.evaluate', { expression, contextId })
        }
      })
      .catch(error => {
        // In a place that was lost meanwhile, the dialog is no longer expected.
        if (this.place === place) console.error(`[dialogs] ${(error as Error).message}`)
      })
  }

  private findPlace(): Promise<DialogPlace> {
    const visible = this.windows
      .all()
      .filter(window => window.isVisible && !window.isMinimised && !window.hasCrashed)
    const over = visible.find(window => window.isFocused) ?? visible.at(-1)
    return over ? this.takePlaceOver(over) : this.openPlace()
  }

  private async takePlaceOver(window: AppWindow): Promise<DialogPlace> {
    const stopListening = () => {
      for (const event of PAGE_ENDS) window.off(event, lost)
    }
    const lost = () => {
      stopListening()
      this.place = null
      if (this.view) this.show(this.view)
    }
    for (const event of PAGE_ENDS) window.on(event, lost)
    const contextId = await this.prepare(window)
    const leave = () => {
      stopListening()
      // The page may have gone by itself.
      window.send('Runtime.evaluate', { expression: 'orvaneDialogs.hide()', contextId }).catch(() => {})
    }
    return { window, contextId, leave }
  }

  private async openPlace(): Promise<DialogPlace> {
    const cancel = () => {
      if (!this.view) return
      this.place = null
      this.heard({ do: 'cancel' })
    }
    const window = await this.windows.openForDialog(560, 460).catch(error => {
      console.error(`[dialogs] No window for a dialog: ${error.message}`)
      cancel()
      throw error
    })
    window.once('closed', cancel)
    return { window, contextId: await this.prepare(window), leave: () => window.close() }
  }

  private prepare(window: AppWindow): Promise<number> {
    return window.runApart('orvane-dialogs', '__orvaneDialog', this.script, text => {
      if (this.view) this.heard(JSON.parse(text))
    })
  }
}

function listFolder(
  path: string,
  home: string,
  before?: FolderView,
): Pick<FolderView, 'folder' | 'folders' | 'problem'> {
  const folder = expand(path, home)
  try {
    const folders = readdirSync(folder, { withFileTypes: true })
      .filter(entry => !entry.name.startsWith('.') && (entry.isDirectory() || entry.isSymbolicLink()))
      .map(entry => entry.name)
      .filter(name => isFolder(join(folder, name)))
      .sort((a, b) => a.localeCompare(b))
    return { folder, folders }
  } catch (error) {
    if (!before) return { folder: '/', folders: [] }
    return { folder: before.folder, folders: before.folders, problem: (error as Error).message }
  }
}

function createFolder(view: FolderView, name: string): Partial<FolderView> {
  const wanted = name.trim()
  if (!wanted || wanted !== basename(wanted) || wanted === '..')
    return { problem: 'That is no name for a folder' }
  const path = join(view.folder, wanted)
  try {
    mkdirSync(path)
    return { folder: path, folders: [], problem: undefined }
  } catch (error) {
    return { problem: (error as Error).message }
  }
}

const expand = (path: string, home: string) => resolve(home, path.replace(/^~(?=\/|$)/, home))

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
