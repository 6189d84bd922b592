import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import {
  APP_ORIGIN,
  fromBrowserAddress,
  NEW_WINDOW_ORIGIN,
  OWN_ADDRESSES,
  schemeOf,
  toBrowserAddress,
} from './addresses'
import { AppWindow } from './app-window'
import type { Browser } from './browser'
import { BrowserKeeper } from './browser-keeper'
import type { TakenKey } from './keys'
import { notFound, type PageAnswer, type PageRequest } from './page-files'

export type AddressHandler = (request: PageRequest) => Promise<PageAnswer> | PageAnswer

export interface WindowLayerOptions {
  /** Answers the application's own pages. */
  pages: AddressHandler
  takenKeys: readonly TakenKey[]
  isMac: boolean
  /** Plain values that a page can read while it loads. */
  facts: Record<string, unknown>
  /** The injected scripts, as built. */
  channelScript: string
  frameGuardScript: string
}

export interface WindowOptions {
  width: number
  height: number
  hidden?: boolean
}

type Answer = Omit<PageAnswer, 'body'> & { body: Uint8Array | string }

/** A window whose first request waits for an answer. */
interface NewTarget {
  browser: Browser
  targetId: string
  requestId: string
}

const WINDOW_TIMEOUT_MS = 15_000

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

interface WindowLayerEvents {
  opened: [window: AppWindow]
  /** The last window closed. */
  'all-closed': []
}

/** All windows of the application, and the addresses that their pages can reach. They outlive their browser. */
export class WindowLayer extends EventEmitter<WindowLayerEvents> {
  private readonly windows = new Set<AppWindow>()
  private readonly dialogWindows = new Set<AppWindow>()
  /** The frames that show one of our schemes, by frame id. */
  private readonly schemeFrames = new Map<string, string>()
  private readonly schemes = new Map<string, AddressHandler>()
  private readonly scripts: { page: string; frame: string }
  /** New windows that have not asked for their address yet. */
  private readonly opening = new Map<string, (asked: NewTarget | Error) => void>()
  private readonly browsers: BrowserKeeper
  /** Waits while another browser is started and the windows are on their way back. */
  areBack: Promise<void> = Promise.resolve()
  private nowBack = () => {}
  private nextId = 1

  private constructor(
    start: () => Promise<Browser>,
    private readonly options: WindowLayerOptions,
  ) {
    super()
    const guard = { taken: options.takenKeys, isMac: options.isMac }
    this.scripts = {
      page: `window.__orvaneFacts = ${JSON.stringify(options.facts)};\n${options.channelScript}`,
      frame: `window.__orvaneGuardSettings = ${JSON.stringify(guard)};\n${options.frameGuardScript}`,
    }
    this.browsers = new BrowserKeeper(async () => {
      const browser = await start()
      await this.attach(browser)
      return browser
    })
    this.browsers.on('lost', () => this.browserLost())
    this.browsers.on('back', () => this.bringBack())
    this.browsers.on('given-up', () => this.gaveUp())
  }

  /** Starts the browser, and another one whenever it ends by itself. */
  static async over(start: () => Promise<Browser>, options: WindowLayerOptions): Promise<WindowLayer> {
    const layer = new WindowLayer(start, options)
    await layer.browsers.get()
    return layer
  }

  private async attach(browser: Browser): Promise<void> {
    const { devtools } = browser
    devtools.on('Target.targetDestroyed', ({ targetId }) => {
      // A frame of another site is a target of its own, under the frame's id.
      this.schemeFrames.delete(targetId)
      for (const window of [...this.windows, ...this.dialogWindows]) {
        if (window.targetId === targetId) window.targetDestroyed()
      }
    })
    devtools.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.windowAt(targetId)?.targetCrashed(status, errorCode),
    )
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      // A page found a way to open a window after all.
      if (targetInfo.type === 'page' && targetInfo.openerId && this.windowAt(targetInfo.openerId)) {
        devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      }
    })
    devtools.on('Fetch.requestPaused', event => {
      this.answer(browser, event).catch(error => {
        console.error(`[window] ${event.request.url} could not be answered:`, error)
      })
    })
    await devtools.send('Fetch.enable', {
      patterns: [
        ...OWN_ADDRESSES.map(urlPattern => ({ urlPattern })),
        { urlPattern: '*', resourceType: 'Document' },
      ],
    })
    await devtools.send('Browser.grantPermissions', { origin: APP_ORIGIN, permissions: PERMISSIONS })
  }

  /** Serves "orvane-…" addresses. Frames of the scheme stay on it: they cannot navigate elsewhere. */
  registerScheme(scheme: string, handler: AddressHandler): void {
    this.schemes.set(scheme, handler)
  }

  /** Opens a window on a page of the application, such as "/index.html?mode=fullscreen". */
  async open(page: string, { width, height, hidden }: WindowOptions): Promise<AppWindow> {
    const window = new AppWindow(this.nextId++, this.scripts, APP_ORIGIN + page, { width, height })
    window.isVisible = !hidden
    const target = await this.place(window)
    this.windows.add(window)
    window.once('closed', () => {
      this.windows.delete(window)
      if (this.windows.size === 0 && !this.browsers.hasGivenUp) this.emit('all-closed')
    })
    this.emit('opened', window)
    // The caller gets to listen before anything is heard of the load.
    setImmediate(() => this.enter(window, target))
    return window
  }

  /** Opens a small window with an empty page, for a dialog that has no window to lie over. */
  async openForDialog(width: number, height: number): Promise<AppWindow> {
    const window = new AppWindow(this.nextId++, this.scripts, NEW_WINDOW_ORIGIN, { width, height })
    const { browser, requestId } = await this.place(window)
    this.dialogWindows.add(window)
    window.once('closed', () => this.dialogWindows.delete(window))
    const ready = once(window, 'ready')
    await fulfil(browser, requestId, EMPTY_PAGE)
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
    await this.browsers.stop()
  }

  private windowAt(targetId: string): AppWindow | undefined {
    return this.all().find(window => window.targetId === targetId)
  }

  /** Opens a window in the browser, which waits there for its page. */
  private async place(window: AppWindow): Promise<NewTarget> {
    const browser = await this.browsers.get()
    const target = await this.openTarget(browser)
    await window.attach(browser.devtools, target.targetId)
    return target
  }

  private openTarget(browser: Browser): Promise<NewTarget> {
    const address = `${NEW_WINDOW_ORIGIN}/?${randomUUID()}`
    return new Promise((resolve, reject) => {
      const settle = (asked: NewTarget | Error) => {
        clearTimeout(timer)
        this.opening.delete(address)
        if (asked instanceof Error) reject(asked)
        else resolve(asked)
      }
      const timer = setTimeout(() => settle(new Error('The browser opened no window')), WINDOW_TIMEOUT_MS)
      this.opening.set(address, settle)
      browser.openWindow(address).catch(settle)
    })
  }

  /** Leads a new window to its page. */
  private enter(window: AppWindow, { browser, requestId }: NewTarget): void {
    const { address } = window
    fulfil(browser, requestId, { status: 302, headers: { location: address }, body: '' }).catch(error => {
      if (!window.isDestroyed) window.emit('load-failed', -2, error.message, address)
    })
  }

  private browserLost(): void {
    console.error('[browser] It has ended; the terminals go on, and the windows come back with another one')
    this.areBack = new Promise(resolve => {
      this.nowBack = resolve
    })
    this.schemeFrames.clear()
    for (const settle of this.opening.values()) settle(new Error('The browser has ended'))
    for (const window of this.dialogWindows) window.targetDestroyed()
    for (const window of this.windows) window.browserEnded()
  }

  private async bringBack(): Promise<void> {
    for (const window of this.windows) {
      if (window.targetId) continue
      try {
        this.enter(window, await this.place(window))
      } catch (error) {
        console.error('[browser] A window did not come back:', error)
        // Without its window, the browser is of no use.
        await this.browsers.replace()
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

  private async answer(browser: Browser, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = event
    const opened = this.opening.get(request.url)
    if (opened) {
      opened({ browser, targetId: frameId, requestId })
      return
    }
    const address = fromBrowserAddress(request.url)
    if (resourceType === 'Document' && !this.mayNavigate(frameId, address)) {
      // The frame stays as it is.
      await browser.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      return
    }
    const handler = request.url.startsWith(`${APP_ORIGIN}/`)
      ? this.options.pages
      : this.schemes.get(schemeOf(address))
    if (!handler && !schemeOf(address).startsWith('orvane-')) {
      await browser.devtools.send('Fetch.continueRequest', { requestId })
      return
    }
    let answer = notFound()
    if (handler && (request.method === 'GET' || request.method === 'HEAD')) {
      try {
        answer = await handler({ method: request.method, address, headers: request.headers })
      } catch (error) {
        console.error(`[window] ${address} failed:`, error)
        answer = { ...notFound(), status: 500 }
      }
    }
    await fulfil(browser, requestId, request.method === 'HEAD' ? { ...answer, body: '' } : answer)
  }

  private mayNavigate(frameId: string, address: string): boolean {
    const window = this.windowAt(frameId)
    if (window) {
      if (address.startsWith(`${APP_ORIGIN}/`)) return true
      window.emit('open-request', address)
      return false
    }
    const scheme = schemeOf(address)
    const current = this.schemeFrames.get(frameId)
    if (current) return scheme === current
    if (scheme.startsWith('orvane-')) this.schemeFrames.set(frameId, scheme)
    return true
  }
}

async function fulfil({ devtools }: Browser, requestId: string, { status, headers, body }: Answer) {
  await devtools.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({
      name,
      value: toBrowserAddress(value),
    })),
    body: Buffer.from(body).toString('base64'),
  })
}
