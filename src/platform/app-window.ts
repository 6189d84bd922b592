import { EventEmitter, once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { fromBrowserAddress, schemeOf } from './addresses'
import { StoppableRequest } from './application'
import { answerCloseRequests } from './close-requests'
import type { DevtoolsSession } from './devtools-pipe'
import { guardFrames } from './frame-guards'
import type { GuardMessage, KeyInput } from './keys'
import type { LongTexts } from './long-texts'
import { PageChannel } from './page-channel'
import type { FirstRequest } from './page-requests'

interface WindowEvents {
  /** The page's document stands; it can be shown. */
  ready: []
  loaded: []
  /** -3 stands for a load that was given up for another. */
  'load-failed': [code: number, text: string, address: string]
  navigated: [address: string]
  /** "clean-exit" when we closed the window, else what the browser says. */
  gone: [reason: string, exitCode: number]
  focus: []
  blur: []
  /** The person wants to close the window. */
  'before-close': [request: StoppableRequest]
  closed: []
  key: [input: KeyInput]
  /** The person pressed something in a frame of the page, or uses it otherwise, which is told every few seconds. */
  'frame-use': [address: string, isPress: boolean]
  /** The page in a frame made more frames inside itself than the window can follow. */
  'frame-flood': [address: string]
  'unused-key': [accelerator: string]
  /** The page asked for a window of its own, or to leave the application. */
  'open-request': [address: string]
  message: [message: unknown[]]
  /** The page hung and missed texts of a stream; it has answered again. */
  'stream-gap': [head: string[]]
  /** The person brought a hidden window back. */
  'shown-by-person': []
  /** It was shown or hidden. */
  'sight-changed': []
  /** It stands elsewhere, or fills the screen, or no longer. */
  placed: [bounds: Protocol.Browser.Bounds]
}

/** A hand that moves a window, or changes its size, tells so all the time. */
const MOVED_MS = 300

/** Scripts that stand in every page or frame before its own code. */
export interface PageScripts {
  /** For the window's page. */
  page: string
  /** For every frame, the page's own included: in the page's world, and in the guards' own. */
  limits: string
  guard: string
}

interface WindowPlace {
  browser: DevtoolsSession
  targetId: string
  page: DevtoolsSession
  minimising: Minimising
}

/**
 * What minimising does on this desktop. A window that stays in sight still takes keys, though the browser, which isn't told,
 * draws it no more.
 */
export type Minimising = 'hides' | 'may-do-nothing' | 'does-nothing'

/** Why a page is gone that comes back by itself. */
export const BROWSER_ENDED = 'browser-ended'

/** A page that answers nothing for so long hangs. */
const PATIENCE_MS = 10_000
/** One that hangs must not hold up the application's end. */
const FAREWELL_MS = 1000

const CHANGED_WITHIN_MS = 3000

const ABORTED = -3
const FAILED = -2

/** One window and the page in it. */
export class AppWindow extends EventEmitter<WindowEvents> {
  isDestroyed = false
  isVisible = true
  isMinimised = false
  isFocused = false
  /** Elsewhere, its place says nothing: a desktop's frame would lie above the screen there. */
  isOnScreen = false
  /** The address of the frame that has, or last had, the keyboard. */
  focusedFrame: { address: string; isMain: boolean } | null = null
  /** When the person last came to it or used a key, the pointer or the wheel in it, by `Date.now()`, to a few seconds. */
  lastUsedAt = 0
  hasCrashed = false
  private isClosing = false
  /** It did so until it was hidden. */
  private filledScreen = false
  /** On its way out of sight. */
  private isShrinking = false
  private movedTimer: NodeJS.Timeout | undefined
  /** Of the page that was hidden. Terminals that got another width would draw everything anew, and once more afterwards. */
  private hiddenSize: Protocol.Browser.Bounds = {}
  /** The page's document stands. */
  isReady = false
  /** Nothing while the browser is started again. */
  private place: WindowPlace | null = null
  private readonly channel: PageChannel
  private readonly apartListeners = new Map<string, (text: string) => void>()

  constructor(
    /** Stays the same when the page reloads. */
    readonly id: number,
    private readonly scripts: PageScripts,
    longTexts: LongTexts,
    /** Of the page that belongs into the window. */
    private readonly address: string,
    /** Where the window was last seen, and whether it filled the screen. */
    private bounds: Protocol.Browser.Bounds,
  ) {
    super()
    const listener = {
      message: (message: unknown[]) => this.emit('message', message),
      streamGap: (head: string[]) => this.emit('stream-gap', head),
      openOutside: (address: string) => this.emit('open-request', fromBrowserAddress(address)),
    }
    this.channel = new PageChannel(listener, longTexts, new URL(address).origin)
  }

  /** Takes a place in a browser, before the page there loads. */
  async attach(browser: DevtoolsSession, targetId: string, minimising: Minimising = 'hides'): Promise<void> {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const page = browser.of(sessionId)
    this.place = { browser, targetId, page, minimising }
    this.hasCrashed = false
    page.on('Runtime.bindingCalled', ({ name, payload }) => this.apartListeners.get(name)?.(payload))
    page.on('Runtime.exceptionThrown', ({ exceptionDetails: failure }) => {
      console.error(`[page] ${failure.exception?.description ?? failure.text}`)
    })
    page.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.mainFrameNavigated(frame.url)
    })
    page.on('Page.domContentEventFired', () => {
      this.isReady = true
      this.emit('ready')
    })
    page.on('Page.loadEventFired', () => this.emit('loaded'))
    answerCloseRequests(page, targetId, () => this.mayClose())
    await Promise.all([
      this.takeBounds(),
      page.send('Runtime.enable'),
      // For each error that a page makes, the browser would otherwise read the page's code once more.
      page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      page.send('Page.enable'),
      this.channel.attach(page, targetId, this.scripts.page),
      guardFrames(page, targetId, this.scripts, (...heard) => this.heardGuard(...heard)),
    ])
  }

  get targetId(): string | undefined {
    return this.place?.targetId
  }

  /** The window's own commands, for the parts of the platform layer. */
  send: DevtoolsSession['send'] = async (method, ...params) => {
    if (!this.place) throw new Error(`${method}: the window has no browser`)
    return this.place.page.send(method, ...params)
  }

  /** Leads the new window to its page. */
  enter({ answer }: FirstRequest): void {
    if (!answer) this.reload()
    else
      answer({ status: 302, headers: { location: this.address }, body: '' }).catch(error =>
        this.loadFailed(error.message),
      )
  }

  /** Loads the window's page anew. */
  reload(): void {
    this.channel.forgetPage()
    this.send('Page.navigate', { url: this.address })
      .then(({ errorText }) => {
        if (errorText) this.loadFailed(errorText, errorText === 'net::ERR_ABORTED' ? ABORTED : FAILED)
        else this.hasCrashed = false
      })
      .catch(error => this.loadFailed(error.message))
  }

  /** Ends a page that hangs, which could neither be closed nor show a question; it counts as crashed. */
  async endHangingPage(): Promise<void> {
    if (!this.isReady) return
    // One that is gone by now doesn't hang.
    const answers = this.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
    const hangs = await Promise.race([answers.then(() => false), wait(PATIENCE_MS, true, { ref: false })])
    if (!hangs) return
    const gone = once(this, 'gone')
    this.send('Page.crash').catch(() => {})
    await gone
  }

  /** The browser ends without a word to its pages. They hear here that they go, and what they still send is heard. */
  async announceEnd(): Promise<void> {
    if (!this.isReady) return
    const expression = "dispatchEvent(new Event('beforeunload'))"
    const told = Promise.all([
      this.noteBounds(),
      this.send('Runtime.evaluate', { expression }).catch(() => {}),
    ])
    await Promise.race([told, wait(FAREWELL_MS, undefined, { ref: false })])
  }

  async show(): Promise<void> {
    if (this.isDestroyed) return
    this.isVisible = true
    this.isMinimised = false
    // One that fills the screen keeps doing so.
    const state = (await this.readBounds())?.windowState
    if (state === 'minimized') await this.setBounds({ windowState: 'normal' })
    await this.fillScreenAgain()
    await this.focus()
    this.emit('sight-changed')
  }

  /** The page goes on at full speed. */
  async hide(): Promise<void> {
    if (this.isDestroyed) return
    if (this.isVisible) this.hiddenSize = await this.readPageSize().catch(() => ({}))
    this.isVisible = false
    if (!this.place || this.place.minimising === 'hides') {
      this.isShrinking = true
      await this.leaveFullScreen().finally(() => {
        this.isShrinking = false
      })
      await this.setBounds({ windowState: 'minimized' })
    }
    this.emit('sight-changed')
  }

  /** macOS leaves a window that fills the screen where it is, until it has shrunk. */
  private async leaveFullScreen(): Promise<void> {
    if ((await this.readBounds())?.windowState !== 'fullscreen') return
    this.filledScreen = true
    await this.setBounds({ windowState: 'normal' })
    await this.isNoLonger('fullscreen')
  }

  private async fillScreenAgain(): Promise<void> {
    if (!this.filledScreen) return
    this.filledScreen = false
    await this.isNoLonger('minimized')
    await this.setBounds({ windowState: 'fullscreen' })
  }

  /** The system takes its time to change a window, and refuses the next change until then. */
  private async isNoLonger(state: Protocol.Browser.WindowState): Promise<void> {
    const end = Date.now() + CHANGED_WITHIN_MS
    while (Date.now() < end && (await this.readBounds())?.windowState === state) await wait(50)
  }

  async focus(): Promise<void> {
    if (this.place) await this.send('Page.bringToFront')
  }

  /** What it shows, as a JPEG in base64. */
  async takePicture(): Promise<string> {
    const { data } = await this.send('Page.captureScreenshot', {
      format: 'jpeg',
      quality: 90,
      optimizeForSpeed: true,
    })
    return data
  }

  async toggleFullScreen(): Promise<void> {
    const state = (await this.readBounds())?.windowState
    await this.setBounds({ windowState: state === 'fullscreen' ? 'normal' : 'fullscreen' })
  }

  async setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    if (!this.place) return
    const { browser, targetId } = this.place
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
    await browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /**
   * A window that is larger than the screen fills it instead: its lower edge would be out of reach. Of one whose screen is gone, the
   * browser leaves no more than a strip in sight, so half of it has to be there.
   */
  async fitScreen(): Promise<void> {
    const asked = { expression: PLACE_ON_SCREEN, returnByValue: true }
    const { result } = await this.send('Runtime.evaluate', asked)
    if (result.value && this.isVisible) await this.setBounds(result.value)
  }

  private async readPageSize(): Promise<Protocol.Browser.Bounds> {
    const asked = { expression: '({ width: innerWidth, height: innerHeight })', returnByValue: true }
    return (await this.send('Runtime.evaluate', asked)).result.value
  }

  private async readBounds(): Promise<Protocol.Browser.Bounds | undefined> {
    if (!this.place) return undefined
    const { browser, targetId } = this.place
    return (await browser.send('Browser.getWindowForTarget', { targetId })).bounds
  }

  private async takeBounds(): Promise<void> {
    // The browser takes a rectangle or a state, not both.
    const { windowState, ...rectangle } = this.bounds
    // The desktop may have made it as large as the screen; back at this size, its lower edge might lie below that.
    if (this.isVisible && (await this.readBounds())?.windowState === 'maximized') return
    // A browser that shows nothing draws no frame around the page.
    await this.setBounds(this.isVisible ? rectangle : { ...rectangle, ...this.hiddenSize })
    if (!this.isVisible) await this.hide()
    else if (windowState && windowState !== 'normal') await this.setBounds({ windowState })
  }

  private async noteBounds(): Promise<void> {
    const bounds = await this.readBounds().catch(() => undefined)
    if (!bounds || !this.isOnScreen || !this.isVisible || bounds.windowState === 'minimized') return
    // What fills the screen goes back to its former size one day.
    this.bounds =
      bounds.windowState === 'normal' ? bounds : { ...this.bounds, windowState: bounds.windowState }
    this.emit('placed', this.bounds)
  }

  /** Closes the window as its own button does: whoever hears of it can stop it. */
  askToClose(): void {
    if (this.mayClose()) this.close()
  }

  private mayClose(): boolean {
    const request = new StoppableRequest()
    this.emit('before-close', request)
    return !request.isStopped
  }

  close(): void {
    if (this.isDestroyed || this.isClosing) return
    this.isClosing = true
    if (!this.place) {
      this.targetDestroyed()
      return
    }
    // Already gone is as good as closed; the target's end is what counts.
    const { browser, targetId } = this.place
    browser.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  /**
   * Runs a script in a world of its own beside the page's code, with a function to call back. Answers the world's
   * context, in which more can be evaluated until the page navigates.
   */
  async runApart(
    world: string,
    callback: string,
    script: string,
    heard: (text: string) => void,
  ): Promise<number> {
    await this.endHangingPage()
    if (this.hasCrashed) throw new Error('The page is gone')
    if (!this.isReady) await once(this, 'ready')
    const frameId = this.targetId ?? ''
    const context = await this.send('Page.createIsolatedWorld', { frameId, worldName: world })
    const contextId = context.executionContextId
    this.apartListeners.set(callback, heard)
    await this.send('Runtime.addBinding', { name: callback, executionContextName: world })
    await this.send('Runtime.evaluate', { expression: script, contextId })
    return contextId
  }

  /** Sends the page one message. Calls `taken` once it has dealt with it, or will never do so. */
  post(message: unknown[], taken?: () => void): void {
    this.channel.post(message, taken)
  }

  /** Sends the page one more text of a stream, in the parts it came in; `head` names the stream. Nobody sees yet what `canRest`. */
  stream(head: string[], texts: string[], taken: () => void, canRest?: boolean): void {
    this.channel.stream(head, texts, taken, canRest)
  }

  targetCrashed(reason: string, exitCode: number): void {
    this.hasCrashed = true
    this.isReady = false
    this.channel.forgetPage()
    this.emit('gone', reason, exitCode)
  }

  /** The window waits for a place in the next browser. */
  browserEnded(): void {
    this.place = null
    this.isMinimised = false
    this.setFocused(false)
    this.targetCrashed(BROWSER_ENDED, 0)
  }

  targetDestroyed(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.place = null
    this.isVisible = false
    this.isFocused = false
    this.channel.forgetPage()
    if (!this.hasCrashed) this.emit('gone', 'clean-exit', 0)
    this.emit('closed')
  }

  private heardGuard(message: GuardMessage, browserAddress: string, isInner: boolean): void {
    const address = fromBrowserAddress(browserAddress)
    const [what] = message
    if (what === 'key') this.emit('key', message[1])
    else if (what === 'unused-key') this.emit('unused-key', message[1])
    else if (what === 'used') {
      this.lastUsedAt = Date.now()
      // The pointer or a key got there.
      this.drawAgain()
      if (isInner) this.emit('frame-use', address, false)
    } else if (what === 'focus') this.heardFocus(message[1], address)
    else if (what === 'press') this.emit('frame-use', address, true)
    else if (what === 'flood') this.emit('frame-flood', address)
    // Of the window itself, only its own page may speak.
    else if (isInner) return
    else if (what === 'moved') {
      clearTimeout(this.movedTimer)
      this.movedTimer = setTimeout(() => void this.noteBounds(), MOVED_MS)
    } else this.heardVisible(message[1])
  }

  private heardVisible(visible: boolean): void {
    this.isMinimised = !visible && this.isVisible
    if (visible) this.emit('sight-changed')
    if (this.place && this.place.minimising !== 'hides') {
      if (this.place.minimising === 'does-nothing') this.drawAgain()
      return
    }
    if (!visible || this.isVisible || this.isShrinking) return
    this.isVisible = true
    this.fillScreenAgain().catch(error => console.error('[window] It does not fill the screen again:', error))
    this.emit('shown-by-person')
  }

  /** The browser takes a window for minimised that is in sight. */
  private drawAgain(): void {
    if (!this.isMinimised || this.place?.minimising === 'hides') return
    this.setBounds({ windowState: 'normal' })
      .then(() => this.focus())
      .catch(error => console.error('[window] It is in sight and not drawn:', error))
  }

  private heardFocus(hasKeyboard: boolean, address: string): void {
    if (hasKeyboard) {
      this.focusedFrame = { address, isMain: !schemeOf(address).startsWith('orvane-') }
      this.setFocused(true)
      this.drawAgain()
      return
    }
    // The keyboard went to another frame of this window, or out of it.
    this.send('Runtime.evaluate', { expression: 'document.hasFocus()', returnByValue: true })
      .then(({ result }) => this.setFocused(result.value === true))
      .catch(() => this.setFocused(false))
  }

  private setFocused(focused: boolean): void {
    if (this.isFocused === focused) return
    this.isFocused = focused
    if (focused) this.lastUsedAt = Date.now()
    this.emit(focused ? 'focus' : 'blur')
  }

  private loadFailed(reason: string, code = FAILED): void {
    if (!this.isDestroyed) this.emit('load-failed', code, reason, this.address)
  }

  private mainFrameNavigated(address: string): void {
    this.isReady = false
    this.emit('navigated', address)
    // Only an empty document can get here: other addresses are stopped before they load.
    if (new URL(address).origin !== new URL(this.address).origin) this.reload()
  }
}

/** Answers where the window should rather stand, if anywhere. */
const PLACE_ON_SCREEN = `(() => {
  const { availLeft = 0, availTop = 0, availWidth, availHeight } = screen
  if (outerWidth > availWidth || outerHeight > availHeight) return { windowState: 'maximized' }
  const isInSight = (start, length, from, room) =>
    Math.min(start + length, from + room) - Math.max(start, from) >= length / 2
  if (isInSight(screenX, outerWidth, availLeft, availWidth) && isInSight(screenY, outerHeight, availTop, availHeight)) return null
  const within = (start, length, from, room) => Math.max(from, Math.min(start, from + room - length))
  return {
    left: within(screenX, outerWidth, availLeft, availWidth),
    top: within(screenY, outerHeight, availTop, availHeight),
  }
})()`
