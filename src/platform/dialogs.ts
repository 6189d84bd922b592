import type { AppWindow } from './app-window'
import type { DialogAction, DialogView, FolderView, MessageView } from './dialog-views'
import { createFolder, expandPath, isFolder, openFolder } from './folder-steps'
import { type LookInTime, lookAnyTime } from './look-in-time'
import type { WindowLayer } from './windows'

export interface MessageBoxOptions {
  type?: MessageView['type']
  title?: string
  message: string
  detail?: string
  buttons?: string[]
  /** The main button. Naming the one that cancels says that any other loses something. */
  defaultId?: number
  /** What Esc picks; by default the button that says "Cancel" or "No", else the first. */
  cancelId?: number
  /** A picture of what it is about, as a data URL. */
  icon?: string
  /** The application's own, for a box that lies over none of its pages. */
  logo?: string
}

export interface FolderPickerOptions {
  title?: string
  buttonLabel?: string
  /** Open at first, if it is there; the home folder otherwise. */
  startIn?: string | undefined
}

/** An open dialog, as the test channel lists and answers it. */
export interface OpenDialog {
  readonly id: number
  readonly view: DialogView
  act(action: DialogAction): Promise<void>
}

/** What a dialog does about an action: it closes with an answer, or goes on. */
type Decision<Answer, View> = { answer: Answer } | { show: View }

/** Message boxes and the folder picker: over the window in front, or in a window of their own. */
export class Dialogs {
  /** The last one is on top and gets what the person does; the others wait below it. */
  readonly open: OpenDialog[] = []
  private readonly stage: DialogStage
  private nextId = 1

  constructor(
    windows: WindowLayer,
    script: string,
    private readonly homeFolder: string,
    private readonly inTime: LookInTime = lookAnyTime,
  ) {
    this.stage = new DialogStage(windows, script)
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
      ...rolesOf(buttons, options),
      icon: options.icon,
      logo: options.logo,
    }
    return this.ask<number>(view, action => {
      if (action.do === 'press') return { answer: action.button }
      return action.do === 'cancel' ? { answer: view.cancelId } : { show: view }
    })
  }

  /** Answers the chosen folder, or null when the person thought better of it. */
  async pickFolder(options: FolderPickerOptions = {}): Promise<string | null> {
    const home = this.homeFolder
    const begun = options.startIn ? await openFolder(options.startIn, this.inTime) : null
    const start = begun && 'folder' in begun ? begun : await openFolder(home, this.inTime)
    const first: FolderView = {
      kind: 'folder',
      title: options.title ?? 'Choose a folder',
      buttonLabel: options.buttonLabel ?? 'Choose Folder',
      folder: home,
      folders: [],
      ...start,
    }
    return this.ask<string | null, FolderView>(first, async (action, view) => {
      if (action.do === 'cancel') return { answer: null }
      if (action.do === 'create')
        return {
          show: {
            ...view,
            problem: undefined,
            ...(await createFolder(view.folder, action.name, this.inTime)),
          },
        }
      if (action.do !== 'visit' && action.do !== 'choose') return { show: view }
      const path = expandPath(action.path, view.folder, home)
      if (action.do === 'choose' && (await this.inTime(path, () => isFolder(path)))) return { answer: path }
      return { show: { ...view, problem: undefined, ...(await openFolder(path, this.inTime)) } }
    })
  }

  /** Shows a view until `decide` has an answer. */
  ask<Answer, View extends DialogView = DialogView>(
    first: View,
    decide: (action: DialogAction, view: View) => Decision<Answer, View> | Promise<Decision<Answer, View>>,
  ): Promise<Answer> {
    return new Promise(resolve => {
      let view = first
      let lastAction: DialogAction
      const dialog: OpenDialog = {
        id: this.nextId++,
        get view() {
          return view
        },
        act: async action => {
          lastAction = action
          const decision = await decide(action, view)
          // The person has gone on meanwhile, or the dialog is closed.
          if (lastAction !== action || !this.open.includes(dialog)) return
          if ('show' in decision) view = decision.show
          else this.open.splice(this.open.indexOf(dialog), 1)
          this.stage.show(this.open.at(-1) ?? null)
          // Last, so that what the answer leads to finds the window as it was.
          if ('answer' in decision) resolve(decision.answer)
        },
      }
      this.open.push(dialog)
      this.stage.show(dialog)
    })
  }
}

/** What the buttons of a message box are, as far as its caller does not say. */
function rolesOf(
  buttons: string[],
  { type, defaultId, cancelId: wanted }: MessageBoxOptions,
): Pick<MessageView, 'mainId' | 'cancelId' | 'losesSomething'> {
  const cancelId =
    wanted ??
    Math.max(
      0,
      buttons.findIndex(label => /^(cancel|no)$/i.test(label)),
    )
  const others = buttons.map((_, id) => id).filter(id => id !== cancelId)
  if (others.length === 0) return { mainId: cancelId, cancelId, losesSomething: false }
  const mainId = defaultId !== undefined && others.includes(defaultId) ? defaultId : others[0]!
  return { mainId, cancelId, losesSomething: type === 'warning' || defaultId === cancelId }
}

/** A window that dialogs are drawn in, as long as it can show them. */
interface DialogPlace {
  window: AppWindow
  contextId: number
  /** Opened for dialogs, it takes their size. */
  isOwn: boolean
  /** Ends the drawing there. */
  leave(): void
}

const PAGE_ENDS = ['navigated', 'gone', 'closed'] as const

/** Draws one dialog at a time, and draws it again elsewhere when its page goes away before there is an answer. */
class DialogStage {
  private dialog: OpenDialog | null = null
  private place: Promise<DialogPlace> | null = null

  constructor(
    private readonly windows: WindowLayer,
    private readonly script: string,
  ) {}

  show(dialog: OpenDialog | null): void {
    this.dialog = dialog
    if (dialog) this.place ??= this.findPlace()
    const place = this.place
    if (!place) return
    if (!dialog) this.place = null
    place
      .then(async ({ window, contextId, isOwn, leave }) => {
        if (!dialog) leave()
        // A place that was lost while it was prepared has made room for another.
        else if (this.place === place) {
          const expression = `orvaneDialogs.show(${dialog.id}, ${JSON.stringify(dialog.view)})`
          const question = { expression, contextId, awaitPromise: true, returnByValue: true }
          const { result, exceptionDetails: failure } = await window.send('Runtime.evaluate', question)
          if (failure) throw new Error(failure.exception?.description ?? failure.text)
          if (isOwn) await window.setBounds(result.value)
        }
      })
      .catch(error => {
        // In a place that was lost meanwhile, the dialog is no longer expected.
        if (this.place === place) console.error('[dialogs] A dialog could not be drawn:', error)
      })
  }

  private async findPlace(): Promise<DialogPlace> {
    await this.windows.areBack
    const over = this.windowInSight()
    return over ? this.takePlaceOver(over) : this.openPlace()
  }

  private windowInSight(): AppWindow | undefined {
    const visible = this.windows
      .all()
      .filter(window => window.isVisible && !window.isMinimised && !window.hasCrashed)
    return visible.find(window => window.isFocused) ?? visible.at(-1)
  }

  private async takePlaceOver(window: AppWindow): Promise<DialogPlace> {
    const stopListening = () => {
      for (const event of PAGE_ENDS) window.off(event, lost)
    }
    const lost = () => {
      stopListening()
      this.place = null
      if (this.dialog) this.show(this.dialog)
    }
    for (const event of PAGE_ENDS) window.on(event, lost)
    const contextId = await this.prepare(window)
    const leave = () => {
      stopListening()
      // The page may have gone by itself.
      window.send('Runtime.evaluate', { expression: 'orvaneDialogs.hide()', contextId }).catch(() => {})
    }
    return { window, contextId, isOwn: false, leave }
  }

  private async openPlace(): Promise<DialogPlace> {
    const cancel = () => {
      if (!this.dialog) return
      this.place = null
      void this.dialog.act({ do: 'cancel' })
    }
    const window = await this.windows.openForDialog(560, 460).catch(error => {
      console.error('[dialogs] No window for a dialog:', error)
      cancel()
      throw error
    })
    window.once('closed', cancel)
    const contextId = await this.prepare(window)
    const leave = () => {
      this.windows.off('sight', moveOver)
      // It closes late, when another dialog may have been opened.
      window.off('closed', cancel)
      window.close()
    }
    /** A window that comes into sight would cover this one. */
    const moveOver = () => {
      if (!this.dialog || !this.windowInSight()) return
      leave()
      this.place = null
      this.show(this.dialog)
    }
    this.windows.on('sight', moveOver)
    window.once('closed', () => this.windows.off('sight', moveOver))
    moveOver()
    return { window, contextId, isOwn: true, leave }
  }

  private prepare(window: AppWindow): Promise<number> {
    return window.runApart('orvane-dialogs', '__orvaneDialog', this.script, text => {
      const { id, action }: { id: number; action: DialogAction } = JSON.parse(text)
      // A second click on a dialog that is answered must not reach the next one.
      if (this.dialog?.id === id) void this.dialog.act(action)
    })
  }
}
