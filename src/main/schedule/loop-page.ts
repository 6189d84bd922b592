import type { Caller, EventArgs, EventName } from '../../bridge/types'
import type { ApplicationWindows } from '../application/windows'
import type { WindowMessages } from '../window-messages'

/** The main window's page for loops and scheduled prompts. It hears of changes only while it is in front. */
export class LoopPage {
  /** The main window's page, while the loops are in front there. */
  private pageId: number | null = null

  constructor(
    private readonly messages: Pick<WindowMessages, 'pages' | 'tell'>,
    private readonly windows: () => Pick<
      ApplicationWindows,
      'isMainPage' | 'mainWindow' | 'sendToMain' | 'bringMainWindowForward'
    >,
  ) {
    messages.pages.on('gone', pageId => {
      if (this.pageId === pageId) this.pageId = null
    })
  }

  /** Only the main window has such a page. */
  setActive(caller: Caller, active: unknown): void {
    if (this.windows().isMainPage(caller)) this.pageId = active === true ? caller.pageId : null
  }

  get isActive(): boolean {
    return this.pageId !== null
  }

  send<Event extends EventName>(event: Event, ...args: EventArgs<Event>): void {
    if (this.pageId !== null) this.messages.tell(this.pageId, event, ...args)
  }

  /** Leads the person to a loop, whatever the main window shows. False when there is no main window. */
  show(terminalId: string): boolean {
    const windows = this.windows()
    if (!windows.mainWindow) return false
    windows.sendToMain('loopShowPage', terminalId)
    void windows.bringMainWindowForward()
    return true
  }
}
