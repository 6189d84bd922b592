import { EventEmitter, once } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import { APP_ORIGIN, FIRST_WINDOW_ORIGIN, NEW_WINDOW_ORIGIN } from './addresses'
import { AppWindow, type Minimising, type PageScripts } from './app-window'
import type { Browser } from './browser'
import { BrowserKeeper } from './browser-keeper'
import type { DevtoolsSession } from './devtools-pipe'
import type { TakenKey } from './keys'
import { LongTexts } from './long-texts'
import { type AddressHandler, type FirstRequest, PageRequests } from './page-requests'

export interface WindowLayerOptions {
  /** Answers the application's own pages. */
  pages: AddressHandler
  takenKeys: readonly TakenKey[]
  /** Somebody works on the pages, which come from `npx vite`. */
  isDevelopment?: boolean
  isMac: boolean
  minimising?(): Minimising
  /** Plain values that a page can read while it loads. */
  facts: Record<string, unknown>
  /** The injected scripts, as built. */
  channelScript: string
  pageLimitsScript: string
  frameGuardScript: string
}

/** How large it is, and where it stands. */
export interface WindowOptions extends Protocol.Browser.Bounds {
  hidden?: boolean
}

const WINDOW_TIMEOUT_MS = 15_000
/** So many pages in a row that crash before they stand are the browser's fault, such as when it was replaced by a newer one. */
const MOST_FAILED_PAGES = 2

const EMPTY_PAGE = {
  status: 200,
  headers: { 'content-type': 'text/html' },
  body: '<!doctype html><title>Orvane</title><body style="background: #17181c">',
}

const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'notifications',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'audioCapture',
]

/** `withWindow`: one is about to be opened, so the browser comes up with it. `isHidden`: nothing of it may be seen. */
type StartBrowser = (withWindow: boolean, isHidden: boolean) => Promise<Browser>

interface WindowLayerEvents {
  opened: [window: AppWindow]
  /** A window was shown, hidden or turned to. */
  sight: []
  /** The last window closed. */
  'all-closed': []
  /** The person has quit the browser, as any application of macOS, and with it all windows. */
  quit: []
  /** The browser was asked for a page that is none of ours: see `sendAway`. */
  'stray-page': [address: string]
}

/** All windows of the application. They outlive their browser. */
export class WindowLayer extends EventEmitter<WindowLayerEvents> {
  private readonly windows = new Set<AppWindow>()
  private readonly dialogWindows = new Set<AppWindow>()
  private readonly strayPages = new Set<string>()
  private readonly scripts: PageScripts
  private readonly requests: PageRequests
  private readonly longTexts = new LongTexts()
  private readonly browsers: BrowserKeeper
  /** Waits while another browser is started and the windows are on their way back. */
  areBack: Promise<void> = Promise.resolve()
  private nowBack = () => {}
  private nextId = 1
  private failedPages = 0
  /** The browser that we end in favour of another. It closes its windows first, and they must not count as closed. */
  private replaced: Browser | null = null
  private readonly minimising: () => Minimising
  /** Where hidden windows may stay in sight, they are in a browser that shows none, and come back with another one. */
  private isBrowserHidden = false

  constructor(start: StartBrowser, options: WindowLayerOptions) {
    super()
    const { takenKeys: taken, isMac, isDevelopment = false } = options
    this.minimising = options.minimising ?? (() => 'hides')
    const guard = { taken, isMac, isDevelopment }
    this.scripts = {
      page: `window.__orvaneFacts = ${JSON.stringify(options.facts)};\n${options.channelScript}`,
      limits: options.pageLimitsScript,
      // Two things may bring it into a frame.
      guard: `if (!window.__orvaneGuardHeard) {
        window.__orvaneGuardSettings = ${JSON.stringify(guard)};
        ${options.frameGuardScript}
      }`,
    }
    const pages: AddressHandler = request => this.longTexts.answer(request) ?? options.pages(request)
    this.requests = new PageRequests(pages, frameId => {
      if (this.strayPages.has(frameId)) return () => {}
      const window = this.windowAt(frameId)
      return window && (address => window.emit('open-request', address))
    })
    let isFirst = true
    this.browsers = new BrowserKeeper(async () => {
      const browser = await start(isFirst || this.windows.size > 0, this.isBrowserHidden)
      isFirst = false
      await browser.begin(this.attach(browser, options.isMac))
      return browser
    }, options.isMac)
    this.browsers.on('lost', () => this.browserLost())
    this.browsers.on('back', browser => this.bringBack(browser))
    this.browsers.on('given-up', () => this.gaveUp())
    this.browsers.on('quit', () => {
      for (const window of [...this.windows, ...this.dialogWindows]) window.targetDestroyed()
      this.emit('quit')
    })
  }

  /** Starts the browser, and another one whenever it ends by itself. */
  async start(): Promise<void> {
    await this.browsers.get()
  }

  /** Serves "orvane-…" addresses. Frames of the scheme stay on it: they cannot navigate elsewhere. */
  registerScheme(scheme: string, handler: AddressHandler): void {
    this.requests.registerScheme(scheme, handler)
  }

  /** Opens a window on a page of the application, such as "/index.html?mode=fullscreen". */
  async open(page: string, { hidden, ...place }: WindowOptions): Promise<AppWindow> {
    const window = new AppWindow(this.nextId++, this.scripts, this.longTexts, APP_ORIGIN + page, place)
    window.isVisible = !hidden
    const isInSight = !hidden || this.isAnyInSight()
    const request = await this.place(window, await this.askableBrowser(isInSight))
    this.windows.add(window)
    window.on('sight-changed', this.sightChanged)
    window.on('focus', () => this.emit('sight'))
    window.on('ready', () => {
      this.failedPages = 0
      this.emit('sight')
    })
    window.once('closed', () => {
      this.windows.delete(window)
      if (this.windows.size === 0 && !this.browsers.hasGivenUp) this.emit('all-closed')
    })
    this.emit('opened', window)
    // The caller gets to listen before anything is heard of the load.
    setImmediate(() => window.enter(request))
    return window
  }

  /** Opens a small window with an empty page, for a dialog that has no window to lie over. */
  async openForDialog(width: number, height: number): Promise<AppWindow> {
    const { address, asked } = this.requests.expectWindow()
    const window = new AppWindow(this.nextId++, this.scripts, this.longTexts, address, { width, height })
    const request = await this.place(window, await this.askableBrowser(true))
    this.dialogWindows.add(window)
    window.once('closed', () => {
      this.dialogWindows.delete(window)
      this.sightChanged()
    })
    const ready = once(window, 'ready')
    window.enter(request)
    await (await asked).answer(EMPTY_PAGE)
    await ready
    return window
  }

  all(): AppWindow[] {
    return [...this.windows]
  }

  focused(): AppWindow | null {
    return this.all().find(window => window.isFocused) ?? null
  }

  /** The browser ended again and again, and nothing is shown until somebody opens a window. */
  get hasGivenUp(): boolean {
    return this.browsers.hasGivenUp
  }

  /** Ends the browser with all its windows. */
  async stop(): Promise<void> {
    await Promise.all([...this.windows].map(window => window.announceEnd()))
    await this.browsers.stop()
    await this.requests.stop()
  }

  /** A browser that can still be asked for a window; where it can't, all windows move to the next one. */
  private async askableBrowser(isInSight: boolean): Promise<Browser> {
    await this.suitSight(isInSight)
    const browser = await this.browsers.get()
    if (browser.canBeAsked) return browser
    console.error('[browser] Its files in the temporary folder were deleted')
    await this.replace(browser)
    return this.browsers.get()
  }

  private isAnyInSight(): boolean {
    return this.dialogWindows.size > 0 || this.all().some(({ isVisible }) => isVisible)
  }

  private readonly sightChanged = () => {
    this.emit('sight')
    if (this.windows.size === 0) return
    this.suitSight(this.isAnyInSight()).catch(error =>
      console.error('[browser] Its windows are not where they should be:', error),
    )
  }

  /** Moves all windows to a browser that shows them, or to one that shows none, where it matters. */
  private async suitSight(isInSight: boolean): Promise<void> {
    if (this.minimising() === 'hides' || this.isBrowserHidden === !isInSight) return
    this.isBrowserHidden = !isInSight
    const browser = await this.browsers.get()
    this.browsers.expectEnd()
    await this.replace(browser)
  }

  /** Where the browser shows nothing, another takes its place after `prepare`. */
  async comeInSight(prepare: () => void): Promise<void> {
    const browser = await this.browsers.get()
    if (!browser.isHeadless) return
    prepare()
    this.isBrowserHidden = false
    this.browsers.expectEnd()
    await this.replace(browser)
    await this.areBack
  }

  private replace(browser: Browser): Promise<void> {
    this.replaced = browser
    return browser.stop()
  }

  private async attach(browser: Browser, isMac: boolean): Promise<void> {
    const { devtools } = browser
    this.failedPages = 0
    devtools.on('Target.targetDestroyed', ({ targetId }) => {
      this.strayPages.delete(targetId)
      if (this.replaced === browser) return
      for (const window of [...this.windows, ...this.dialogWindows]) {
        if (window.targetId === targetId) window.targetDestroyed()
      }
    })
    devtools.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const window = this.windowAt(targetId)
      if (!window || this.replaced === browser) return
      if (!window.isReady) this.failedPages++
      window.targetCrashed(status, errorCode)
      if (this.failedPages < MOST_FAILED_PAGES) return
      console.error('[browser] Its pages crash before they stand')
      void this.replace(browser)
    })
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      // A page found a way to open a window after all.
      if (targetInfo.type === 'page' && targetInfo.openerId && this.windowAt(targetInfo.openerId)) {
        devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      }
      const isOurs =
        targetInfo.openerId ||
        targetInfo.url.startsWith(`${NEW_WINDOW_ORIGIN}/`) ||
        targetInfo.url.startsWith(`${FIRST_WINDOW_ORIGIN}:`)
      if (isMac && targetInfo.type === 'page' && !isOurs) this.sendAway(devtools, targetInfo)
    })
    // Pages ask for what they may do long after that, so no window waits for it.
    grantPermissions(devtools).catch(error => console.error('[browser] Pages lack permissions:', error))
    await this.requests.attach(devtools)
  }

  /**
   * macOS has one browser of each name. Links and clicks in the dock that are meant for the person's own reach ours when
   * that runs alone.
   */
  private sendAway(devtools: DevtoolsSession, { targetId, url }: Protocol.Target.TargetInfo): void {
    // Not loaded here, since many a link works only once.
    this.strayPages.add(targetId)
    devtools.send('Target.closeTarget', { targetId }).catch(() => {})
    this.emit('stray-page', url)
  }

  private windowAt(targetId: string): AppWindow | undefined {
    return this.all().find(window => window.targetId === targetId)
  }

  /** Opens the window in the browser. It waits there to enter its page. */
  private async place(window: AppWindow, browser: Browser): Promise<FirstRequest> {
    let timer: NodeJS.Timeout | undefined
    const givenUp = new AbortController()
    const fails = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('The browser opened no window')), WINDOW_TIMEOUT_MS)
      void browser.ended.then(() => reject(new Error('The browser has ended')))
    })
    const opened = browser.takeFirstWindow() ?? this.askForWindow(browser, givenUp.signal)
    const request = await Promise.race([opened, fails])
      .catch(error => {
        // Left alone, it may have become a second browser on the same profile.
        givenUp.abort()
        throw error
      })
      .finally(() => clearTimeout(timer))
    window.isOnScreen = !browser.isHeadless
    await window.attach(browser.devtools, request.targetId, browser.isHeadless ? 'hides' : this.minimising())
    if (!browser.isHeadless) await window.fitScreen()
    return request
  }

  private askForWindow(browser: Browser, givenUp: AbortSignal): Promise<FirstRequest> {
    const { address, asked } = this.requests.expectWindow()
    return new Promise((resolve, reject) => {
      void asked.then(resolve)
      browser.openWindow(address, givenUp).catch(reject)
    })
  }

  private browserLost(): void {
    console.error('[browser] It has ended; the terminals go on, and the windows come back with another one')
    this.areBack = new Promise(resolve => {
      this.nowBack = resolve
    })
    for (const window of this.dialogWindows) window.targetDestroyed()
    for (const window of this.windows) window.browserEnded()
  }

  private async bringBack(browser: Browser): Promise<void> {
    for (const window of this.windows) {
      if (window.targetId) continue
      try {
        window.enter(await this.place(window, browser))
      } catch (error) {
        console.error('[browser] A window did not come back:', error)
        // Without its windows a browser is of no use, and the next one may do better.
        await this.replace(browser)
        return
      }
    }
    this.nowBack()
  }

  private gaveUp(): void {
    console.error('[browser] It ends again and again. The terminals go on; start Orvane again to see them')
    for (const window of this.windows) window.targetDestroyed()
    this.nowBack()
  }
}

/** Large answers come over the loopback network. Browsers that don't know the permission don't ask for it either. */
function grantPermissions(browser: DevtoolsSession): Promise<void> {
  const grant = (permissions: Protocol.Browser.PermissionType[]) =>
    browser.send('Browser.grantPermissions', { origin: APP_ORIGIN, permissions })
  return grant(PERMISSIONS.concat('loopbackNetwork')).catch(() => grant(PERMISSIONS))
}
