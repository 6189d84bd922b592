import type { Caller, EventArgs, EventName } from '../../bridge/types'
import { toBrowserAddress } from '../../platform/addresses'
import { type AppWindow, BROWSER_ENDED } from '../../platform/app-window'
import type { WindowPlace } from '../../platform/window-place'
import type { WindowLayer } from '../../platform/windows'
import { isLinkAllowed } from '../../shared/link-schemes'
import { type PluginFrameClose, pluginFrameFocused } from './plugin-frame-close'
import { RENDERER_RELOAD_LIMIT, RENDERER_RELOAD_WINDOW_MS, ReloadBudget } from './reload-budget'

const MAIN_WINDOW_LOAD_TIMEOUT_MS = 60_000
const LOAD_GIVEN_UP = -3

interface WindowDependencies {
  layer(): WindowLayer
  mainPlace: Pick<WindowPlace, 'read' | 'keep'>
  gridPlace: Pick<WindowPlace, 'read' | 'keep'>
  pluginFrameClose: PluginFrameClose
  openAddress(address: string): Promise<string>
  linkSchemes(): string[] | undefined
  /** Keeps what happened for reports. */
  recordEvent(event: string, detail?: string): void
  /** The main window closed or its page died: no page tab is shown any more. */
  clearPageTabs(): void
  /** What counts as seen may have changed. */
  nudgeScreenStatus(): void
}

/** The main window and the grid window, which shows chosen sessions side by side. */
export class ApplicationWindows {
  private main: AppWindow | null = null
  private grid: AppWindow | null = null
  private gridSessionIds: string[] = []
  /** The load of a main window that a scheduled run waits for. */
  private mainWindowLoading: Promise<void> | null = null
  private opening: Promise<AppWindow> | null = null
  private mainPage: 'loading' | 'loaded' | 'failed' = 'loading'

  constructor(private readonly deps: WindowDependencies) {}

  get mainWindow(): AppWindow | null {
    return this.main && !this.main.isDestroyed ? this.main : null
  }

  get gridWindow(): AppWindow | null {
    return this.grid && !this.grid.isDestroyed ? this.grid : null
  }

  isMainPage({ pageId }: Caller): boolean {
    return this.mainWindow?.id === pageId
  }

  async createWindow(options: { hidden?: boolean } = {}): Promise<AppWindow> {
    // Two requests at once mean the same window.
    this.opening ??= this.openMainWindow(options).finally(() => {
      this.opening = null
    })
    const window = await this.opening
    // A scheduled run may have begun to open it, hidden.
    if (!options.hidden && !window.isVisible) await window.show()
    return window
  }

  async createFullscreenTerminalWindow(sessionIds: string[], keyboardIn = sessionIds[0]!): Promise<void> {
    const query = { mode: 'fullscreen', sessions: sessionIds.join(','), keyboard: keyboardIn }
    const page = `/index.html?${new URLSearchParams(query)}`
    const { gridPlace } = this.deps
    const window = await this.deps.layer().open(page, gridPlace.read())
    window.on('placed', bounds => gridPlace.keep(bounds))
    const replaced = this.gridWindow
    this.grid = window
    this.gridSessionIds = sessionIds
    replaced?.close()
    window.once('ready', () => this.sendToMain('gridViewStateChanged', true, this.gridSessionIds))
    // A page that loads again, such as after a crash, begins with the sessions in its address.
    window.on('loaded', () => this.sendTo(window, 'gridSessionsUpdated', this.gridSessionIds))
    window.on('closed', () => {
      if (this.grid !== window) return
      this.grid = null
      this.sendToMain('gridViewStateChanged', false, [])
    })
    this.sendZoomKeys(window)
    this.openOutside(window)
  }

  syncGridSessions(sessionIds: string[]): boolean {
    const grid = this.gridWindow
    if (!grid) return false
    this.gridSessionIds = sessionIds
    this.sendTo(grid, 'gridSessionsUpdated', sessionIds)
    this.sendToMain('gridViewStateChanged', true, sessionIds)
    return true
  }

  sendToMain<Event extends EventName>(event: Event, ...args: EventArgs<Event>): void {
    if (this.mainWindow) this.sendTo(this.mainWindow, event, ...args)
  }

  async bringMainWindowForward(): Promise<void> {
    // Whoever starts Orvane again may do so because its window hangs.
    void this.mainWindow?.endHangingPage()
    // Or because it went blank.
    this.reloadFailedPage()
    await this.mainWindow?.show()
    await this.mainWindow?.focus()
  }

  /**
   * New sessions are started by the main window's page. This makes sure of one for a scheduled run, hidden when
   * the person has closed it, and waits until its page stands. Who comes meanwhile shares the wait.
   */
  ensureMainWindowForCron(): Promise<void> {
    if (this.mainWindow && this.mainPage === 'loaded') return Promise.resolve()
    this.mainWindowLoading ??= this.loadMainWindow().finally(() => {
      this.mainWindowLoading = null
    })
    return this.mainWindowLoading
  }

  private async loadMainWindow(): Promise<void> {
    const window = this.mainWindow ?? (await this.createWindow({ hidden: true }).catch(couldNotBeCreated))
    this.reloadFailedPage()
    try {
      await hasLoaded(window)
    } catch (error) {
      // Also after a load that hangs, the next run that needs the page begins anew.
      this.mainPage = 'failed'
      throw error
    }
  }

  private reloadFailedPage(): void {
    if (this.mainPage !== 'failed') return
    this.mainPage = 'loading'
    this.mainWindow?.reload()
  }

  private async openMainWindow({ hidden }: { hidden?: boolean }): Promise<AppWindow> {
    const { mainPlace } = this.deps
    const window = await this.deps.layer().open('/index.html', { ...mainPlace.read(), hidden })
    window.on('placed', bounds => mainPlace.keep(bounds))
    this.main = window
    this.mainPage = 'loading'
    const reloads = new ReloadBudget()
    const clearPageTabs = () => {
      if (this.main === window) this.deps.clearPageTabs()
    }
    window.on('loaded', () => {
      this.mainPage = 'loaded'
      // Both would size the terminals.
      if (this.gridWindow) this.sendToMain('gridViewStateChanged', true, this.gridSessionIds)
    })
    window.on('load-failed', code => {
      if (code !== LOAD_GIVEN_UP) this.mainPage = 'failed'
    })
    window.on('closed', clearPageTabs)
    window.on('gone', clearPageTabs)
    window.on('focus', this.deps.nudgeScreenStatus)
    window.on('blur', this.deps.nudgeScreenStatus)
    window.on('gone', (reason, exitCode) => this.pageGone(window, reloads, reason, exitCode))
    window.on('key', input => {
      if (input.key.toLowerCase() !== 'w' && input.code !== 'KeyW') return
      if (input.type === 'keyDown' && pluginFrameFocused(window))
        this.deps.pluginFrameClose.send(window, 'key')
    })
    window.on('frame-use', (address, isPress) =>
      this.sendTo(window, 'frameUse', toBrowserAddress(address), isPress),
    )
    window.on('frame-flood', address => this.sendTo(window, 'frameFlood', toBrowserAddress(address)))
    this.sendZoomKeys(window)
    this.openOutside(window)
    return window
  }

  private pageGone(window: AppWindow, reloads: ReloadBudget, reason: string, exitCode: number): void {
    const detail = `${reason} (exit code ${exitCode})`
    console.log(`[renderer] gone: ${detail}`)
    if (reason === 'clean-exit' || window.isDestroyed) return
    if (reason === BROWSER_ENDED) {
      this.mainPage = 'loading'
      this.deps.recordEvent('renderer-gone', detail)
      return
    }
    this.mainPage = 'failed'
    this.deps.recordEvent('renderer-gone', detail)
    if (!reloads.take(Date.now())) {
      console.error('[renderer] crashed repeatedly; not reloading again')
      const seconds = RENDERER_RELOAD_WINDOW_MS / 1000
      this.deps.recordEvent('renderer-reload-stopped', `${RENDERER_RELOAD_LIMIT} reloads within ${seconds}s`)
      return
    }
    this.mainPage = 'loading'
    window.reload()
    this.deps.recordEvent('renderer-reloaded')
  }

  private sendZoomKeys(window: AppWindow): void {
    window.on('key', input => {
      if (input.type === 'keyDown' && ['=', '+', '-', '0'].includes(input.key)) {
        this.sendTo(window, 'terminalZoom', input.key)
      }
    })
  }

  /** What a page wants in a window of its own goes to the system, if it is a link that people may follow. */
  private openOutside(window: AppWindow): void {
    window.on('open-request', async address => {
      if (!address.startsWith('mailto:') && !isLinkAllowed(address, this.deps.linkSchemes())) {
        console.error(`[window] Not opened: ${address.slice(0, 100)}`)
        return
      }
      const problem = await this.deps.openAddress(address)
      if (problem) console.error(`[window] ${problem}`)
    })
  }

  private sendTo<Event extends EventName>(window: AppWindow, event: Event, ...args: EventArgs<Event>): void {
    window.post(['event', event, ...args])
  }
}

function couldNotBeCreated(cause: unknown): never {
  throw new Error('the main window could not be created', { cause })
}

/** Fails with the reason when the window's page does not come. */
function hasLoaded(window: AppWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (error?: Error) => {
      clearTimeout(timer)
      window.off('loaded', loaded)
      window.off('load-failed', failed)
      window.off('closed', closed)
      if (error) reject(error)
      else resolve()
    }
    const loaded = () => settle()
    const failed = (code: number, text: string, address: string) => {
      if (code !== LOAD_GIVEN_UP)
        settle(new Error(`the main window did not load: ${text} (${code}) ${address}`))
    }
    const closed = () => settle(new Error('the main window was closed while it loaded'))
    const timer = setTimeout(() => {
      settle(new Error(`the main window did not load within ${MAIN_WINDOW_LOAD_TIMEOUT_MS / 1000} s`))
    }, MAIN_WINDOW_LOAD_TIMEOUT_MS)
    window.on('loaded', loaded)
    window.on('load-failed', failed)
    window.on('closed', closed)
  })
}
