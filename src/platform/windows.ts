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

/** All windows of the application, and the addresses that their pages can reach. */
export class WindowLayer extends EventEmitter<{ opened: [window: AppWindow]; 'all-closed': [] }> {
  private readonly windows = new Map<string, AppWindow>()
  private readonly dialogWindows = new Map<string, AppWindow>()
  /** The frames that show one of our schemes, by frame id. */
  private readonly schemeFrames = new Map<string, string>()
  private readonly schemes = new Map<string, AddressHandler>()
  private readonly scripts: { page: string; frame: string }
  /** New windows that have not asked for their address yet. */
  private readonly opening = new Map<string, (target: NewTarget) => void>()
  private nextId = 1

  private constructor(
    private readonly browser: Browser,
    private readonly options: WindowLayerOptions,
  ) {
    super()
    const guard = { taken: options.takenKeys, isMac: options.isMac }
    this.scripts = {
      page: `window.__orvaneFacts = ${JSON.stringify(options.facts)};\n${options.channelScript}`,
      frame: `window.__orvaneGuardSettings = ${JSON.stringify(guard)};\n${options.frameGuardScript}`,
    }
  }

  static async over(browser: Browser, options: WindowLayerOptions): Promise<WindowLayer> {
    const layer = new WindowLayer(browser, options)
    const { devtools } = browser
    devtools.on('Target.targetDestroyed', ({ targetId }) => {
      // A frame of another site is a target of its own, under the frame's id.
      layer.schemeFrames.delete(targetId)
      layer.windowClosed(targetId)
    })
    devtools.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      layer.windows.get(targetId)?.targetCrashed(status, errorCode),
    )
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      // A page found a way to open a window after all.
      if (targetInfo.type === 'page' && targetInfo.openerId && layer.windows.has(targetInfo.openerId)) {
        devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      }
    })
    devtools.on('Fetch.requestPaused', event => {
      layer.answer(event).catch(error => {
        console.error(`[window] ${event.request.url} could not be answered: ${error.message}`)
      })
    })
    await devtools.send('Fetch.enable', {
      patterns: [
        ...OWN_ADDRESSES.map(urlPattern => ({ urlPattern })),
        { urlPattern: '*', resourceType: 'Document' },
      ],
    })
    await devtools.send('Browser.grantPermissions', { origin: APP_ORIGIN, permissions: PERMISSIONS })
    return layer
  }

  /** Serves "orvane-…" addresses. Frames of the scheme stay on it: they cannot navigate elsewhere. */
  registerScheme(scheme: string, handler: AddressHandler): void {
    this.schemes.set(scheme, handler)
  }

  /** Opens a window on a page of the application, such as "/index.html?mode=fullscreen". */
  async open(page: string, options: WindowOptions): Promise<AppWindow> {
    const address = APP_ORIGIN + page
    const { targetId, requestId } = await this.openTarget(options.width, options.height)
    const window = new AppWindow(this.nextId++, targetId, this.browser, this.scripts, address)
    this.windows.set(targetId, window)
    await window.attach()
    await window.setBounds({ width: options.width, height: options.height })
    if (options.hidden) await window.hide()
    this.emit('opened', window)
    // The caller gets to listen before anything is heard of the load.
    setImmediate(() => {
      this.fulfil(requestId, { status: 302, headers: { location: address }, body: '' }).catch(error => {
        if (!window.isDestroyed) window.emit('load-failed', -2, error.message, address)
      })
    })
    return window
  }

  /** Opens a small window with an empty page, for a dialog that has no window to lie over. */
  async openForDialog(width: number, height: number): Promise<AppWindow> {
    const { targetId, requestId } = await this.openTarget(width, height)
    const window = new AppWindow(this.nextId++, targetId, this.browser, this.scripts, NEW_WINDOW_ORIGIN)
    this.dialogWindows.set(targetId, window)
    await window.attach()
    await window.setBounds({ width, height })
    const ready = once(window, 'ready')
    await this.fulfil(requestId, EMPTY_PAGE)
    await ready
    return window
  }

  /** Opens a window that waits for its page. */
  private async openTarget(width: number, height: number): Promise<NewTarget> {
    const address = `${NEW_WINDOW_ORIGIN}/?${randomUUID()}`
    let timer: NodeJS.Timeout | undefined
    const asked = new Promise<NewTarget>((resolve, reject) => {
      this.opening.set(address, resolve)
      timer = setTimeout(() => reject(new Error('The browser opened no window')), WINDOW_TIMEOUT_MS)
      this.browser.openWindow(address, width, height).catch(reject)
    })
    return asked.finally(() => {
      clearTimeout(timer)
      this.opening.delete(address)
    })
  }

  all(): AppWindow[] {
    return [...this.windows.values()]
  }

  focused(): AppWindow | null {
    return this.all().find(window => window.isFocused) ?? null
  }

  /** The browser has ended: so has every window. */
  browserEnded(): void {
    for (const targetId of [...this.windows.keys()]) this.windowClosed(targetId)
  }

  private windowClosed(targetId: string): void {
    this.dialogWindows.get(targetId)?.targetDestroyed()
    this.dialogWindows.delete(targetId)
    const window = this.windows.get(targetId)
    if (!window) return
    this.windows.delete(targetId)
    window.targetDestroyed()
    if (this.windows.size === 0) this.emit('all-closed')
  }

  private async answer(event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = event
    const { devtools } = this.browser
    const opened = this.opening.get(request.url)
    if (opened) {
      opened({ targetId: frameId, requestId })
      return
    }
    const address = fromBrowserAddress(request.url)
    if (resourceType === 'Document' && !this.mayNavigate(frameId, address)) {
      // The frame stays as it is.
      await devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      return
    }
    const handler = request.url.startsWith(`${APP_ORIGIN}/`)
      ? this.options.pages
      : this.schemes.get(schemeOf(address))
    if (!handler && !schemeOf(address).startsWith('orvane-')) {
      await devtools.send('Fetch.continueRequest', { requestId })
      return
    }
    let answer = notFound()
    if (handler && (request.method === 'GET' || request.method === 'HEAD')) {
      try {
        answer = await handler({ method: request.method, address, headers: request.headers })
      } catch (error) {
        console.error(`[window] ${address} failed: ${(error as Error).message}`)
        answer = { ...notFound(), status: 500 }
      }
    }
    await this.fulfil(requestId, request.method === 'HEAD' ? { ...answer, body: '' } : answer)
  }

  private async fulfil(requestId: string, { status, headers, body }: Answer): Promise<void> {
    await this.browser.devtools.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({
        name,
        value: toBrowserAddress(value),
      })),
      body: Buffer.from(body).toString('base64'),
    })
  }

  private mayNavigate(frameId: string, address: string): boolean {
    const window = this.windows.get(frameId)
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
