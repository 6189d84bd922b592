import type { StoppableRequest } from '../../platform/application'
import type { MessageBoxOptions } from '../../platform/dialogs'
import type { Tray } from '../../platform/tray'

const HISTORY_SAVE_ON_QUIT_TIMEOUT_MS = 2000
/** Lets the killed programs go before the process ends. */
const QUIT_AFTER_KILL_MS = 100
const STILL_RUNNING =
  'Terminals are still running: answer in the window, or press Ctrl+C again to end them all.'
/** Nobody reads that in less. */
const READ_MS = 1000

export interface QuittingDependencies {
  terminals: {
    getTerminalCount(): number
    getRunningProcessCount(): Promise<number>
    killAll(): Promise<void>
  }
  /** How many messages were accepted and still wait for their agents. */
  waitingMessages(): number
  /** Writes down what ends with the terminals: their histories, and which conversations their agents show. */
  saveHistory(): Promise<void>
  /** They don't end after all. */
  goOn(): void
  ask(options: MessageBoxOptions): Promise<number>
  /** Says something in the terminal that the application was started from. */
  tellTerminal(text: string): void
  /** Nobody could answer. */
  isUnattended: boolean
  logo(): string | undefined
  quit(): void
  showTray(tooltip: string, onClick: () => void): Tray
  removeTray(): void
  windows(): { show(): Promise<void>; hide(): Promise<void>; focus(): Promise<void> }[]
  hasMainWindow(): boolean
  createWindow(): Promise<unknown>
}

/** Decides what becomes of running terminals when the application is to quit, and keeps it in the background. */
export class Quitting {
  /** Set once a quit has been decided: later requests pass without a question. */
  isQuitting = false
  isBackgroundMode = false
  private isAsking = false
  /** Since when whoever presses Ctrl+C there knows what the next one does. */
  private toldAt = Number.POSITIVE_INFINITY
  private isTerminating = false

  constructor(private readonly deps: QuittingDependencies) {}

  /** Hears every request to quit. */
  readonly beforeQuit = (request: StoppableRequest): void => {
    // It quits by itself once the histories are saved. Whoever logs out may ask several times before that.
    if (this.isTerminating) request.stop()
    if (this.isQuitting || this.deps.terminals.getTerminalCount() === 0) return
    request.stop()
    if (this.deps.isUnattended || this.isUrgent(request)) {
      void this.terminateAllAndQuit(QUIT_AFTER_KILL_MS)
      return
    }
    // The question may lie below that terminal.
    if (request.signal === 'SIGINT' && this.toldAt === Number.POSITIVE_INFINITY) {
      this.deps.tellTerminal(STILL_RUNNING)
      this.toldAt = performance.now()
    }
    // Its terminal has closed. The desktop may be going, too, which ends everything a few seconds later.
    const saved = request.signal === 'SIGHUP' ? this.saveHistoryBeforeQuit() : Promise.resolve()
    // One question is enough, however often the person asks to quit.
    if (this.isAsking) return
    this.isAsking = true
    saved
      .then(() => this.askWhatToDo())
      .finally(() => {
        this.isAsking = false
        this.toldAt = Number.POSITIVE_INFINITY
      })
      .then(answer => this.heed(answer))
      .catch(error => console.error('[quit] The question could not be asked:', error))
  }

  /** Logging out and shutting down wait for no answer. Who was told what Ctrl+C does and presses it has given theirs. */
  private isUrgent({ signal }: StoppableRequest): boolean {
    const isRead = performance.now() - this.toldAt >= READ_MS
    return signal === 'SIGTERM' || (signal === 'SIGINT' && isRead)
  }

  async enterBackgroundMode(): Promise<void> {
    this.isBackgroundMode = true
    this.createTray()
    await Promise.all(this.deps.windows().map(window => window.hide()))
    console.log('[Background Mode] Entered - terminals still running')
  }

  async showFromBackground(): Promise<void> {
    this.isBackgroundMode = false
    // Before the windows show, since a window that comes back counts as a click on the tray.
    this.deps.removeTray()
    for (const window of this.deps.windows()) {
      await window.show()
      await window.focus()
    }
    // The grid window alone leads nowhere else.
    if (!this.deps.hasMainWindow()) await this.deps.createWindow()
    console.log('[Background Mode] Exited - window restored')
  }

  /** Without a question. */
  async terminateAllAndQuit(delay = 0): Promise<void> {
    this.isQuitting = true
    this.isTerminating = true
    await this.saveHistoryBeforeQuit()
    await this.deps.terminals.killAll()
    if (delay > 0) await new Promise(resolve => setTimeout(resolve, delay))
    this.isTerminating = false
    this.deps.quit()
  }

  /** Never fails the quit, and never holds it up for long. */
  async saveHistoryBeforeQuit(): Promise<void> {
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<void>(resolve => {
      timer = setTimeout(resolve, HISTORY_SAVE_ON_QUIT_TIMEOUT_MS)
    })
    const saved = this.deps
      .saveHistory()
      .catch(error => console.error('[quit] Histories were not saved:', error))
    await Promise.race([saved, limit])
    clearTimeout(timer)
  }

  private async askWhatToDo(): Promise<number> {
    const { terminals } = this.deps
    const all = terminals.getTerminalCount()
    const running = await terminals.getRunningProcessCount()
    const waiting = this.deps.waitingMessages()
    return this.deps.ask({
      type: 'question',
      title: 'Quit Orvane',
      message:
        running > 0
          ? `${running} of ${all} terminal(s) have running processes.`
          : `There are ${all} active terminal(s).`,
      detail: [...(waiting > 0 ? [waitingWords(waiting)] : []), 'What would you like to do?'].join('\n\n'),
      buttons: ['Keep Running in Background', 'Terminate All & Quit', 'Cancel'],
      defaultId: 0,
      cancelId: 2,
      logo: this.deps.logo(),
    })
  }

  private async heed(answer: number): Promise<void> {
    if (answer === 1) return this.terminateAllAndQuit(QUIT_AFTER_KILL_MS)
    this.deps.goOn()
    if (answer === 0) await this.enterBackgroundMode()
    // The person closed the last window and thought better of it.
    else if (this.deps.windows().length === 0) await this.deps.createWindow()
  }

  private createTray(): void {
    const show = () => void this.showFromBackground()
    const tray = this.deps.showTray('Orvane - Running in background', show)
    tray.menu = [
      { label: 'Show Orvane', click: show },
      { type: 'separator' },
      { label: `${this.deps.terminals.getTerminalCount()} Terminal(s) Active`, enabled: false },
      { type: 'separator' },
      { label: 'Quit', click: () => void this.terminateAllAndQuit() },
    ]
  }
}

function waitingWords(count: number): string {
  const wait = count === 1 ? '1 message waits for its agent' : `${count} messages wait for their agents`
  const stay = count === 1 ? 'it stays in its chat' : 'they stay in their chats'
  return `${wait}. If you quit, ${stay} as not sent.`
}
