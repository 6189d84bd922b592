import { EventEmitter } from 'node:events'
import { deflateRawSync } from 'node:zlib'
import { fromBrowserAddress, schemeOf } from './addresses'
import type { Browser } from './browser'
import type { DevtoolsListener, DevtoolsRecord } from './devtools-pipe'
import type { GuardMessage, KeyInput } from './keys'
import { decodeText, encodeMessage, MORE_FOLLOWS, PIECE_LENGTH } from './message-text'
import { TextStreams } from './text-streams'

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
  closed: []
  key: [input: KeyInput]
  'unused-key': [accelerator: string]
  /** The page asked for a window of its own, or to leave the application. */
  'open-request': [address: string]
  message: [message: unknown[]]
  /** The page hung and missed texts of a stream; it has answered again. */
  'stream-gap': [head: string[]]
  /** The person brought a hidden window back. */
  'shown-by-person': []
}

/** Scripts that stand in every page or frame before its own code. */
export interface PageScripts {
  /** For the window's page. */
  page: string
  /** For every frame, the page's own included. */
  frame: string
}

/** A message on its way to the page. */
interface Message {
  /** "strings" are the message as they are; "text" is the whole message as one JSON text. */
  kind: 'strings' | 'text'
  values: string[]
  texts: string[]
}

/** Longer messages travel packed. */
const LONGEST_UNPACKED = 8 * 1024

const ABORTED = -3
const FAILED = -2

/** One window and the page in it. */
export class AppWindow extends EventEmitter<WindowEvents> {
  isDestroyed = false
  isVisible = true
  isMinimised = false
  isFocused = false
  /** The address of the frame that has, or last had, the keyboard. */
  focusedFrame: { address: string; isMain: boolean } | null = null

  private sessionId = ''
  hasCrashed = false
  /** One of ours has taken the place of the empty one that the window was opened with. */
  private hasPage = false
  private isClosing = false
  private address = ''
  /** The page's receiving function: held by id, or being fetched while messages wait. */
  private receiver: string | null = null
  private waiting: { message: Message; taken(): void }[] | null = null
  /** Called when the page answers, or when it is gone: a crashed page answers nothing. */
  private readonly untaken = new Set<() => void>()
  private mainContext: number | null = null
  private unfinishedText: string[] = []
  private readonly streams = new TextStreams(
    (head, texts, taken) => this.pass({ kind: 'strings', values: head, texts }, taken),
    head => this.emit('stream-gap', head),
  )
  private readonly apartListeners = new Map<string, (text: string) => void>()

  constructor(
    /** Stays the same when the page reloads. */
    readonly id: number,
    readonly targetId: string,
    private readonly browser: Browser,
    private readonly scripts: PageScripts,
  ) {
    super()
  }

  async attach(): Promise<void> {
    const { pipe } = this.browser
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId: this.targetId, flatten: true })
    this.sessionId = sessionId
    this.listen('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.isDefault && context.auxData.frameId === this.targetId)
        this.mainContext = context.id
    })
    this.listen('Runtime.bindingCalled', event => {
      if (event.name === '__orvaneGuard') this.heardGuard(JSON.parse(event.payload))
      else if (this.apartListeners.has(event.name)) this.apartListeners.get(event.name)!(event.payload)
      // Frames of the same process could call this too; only the page itself is heard.
      else if (event.executionContextId === this.mainContext) this.heardPage(event.payload)
    })
    this.listen('Runtime.exceptionThrown', ({ exceptionDetails: failure }) => {
      console.error(`[page] ${failure.exception?.description ?? failure.text}`)
    })
    this.listen('Page.frameNavigated', ({ frame }) => {
      // The empty page that the window was opened with may report itself late.
      if (!frame.parentId && !frame.url.startsWith('data:')) this.mainFrameNavigated(frame.url)
    })
    this.listen('Page.domContentEventFired', () => this.hasPage && this.emit('ready'))
    this.listen('Page.loadEventFired', () => {
      if (!this.hasPage) return
      // A mouse's back button or a swipe would lead to the empty page. A page that is gone by now has no way back.
      this.send('Page.resetNavigationHistory').catch(() => {})
      this.emit('loaded')
    })
    await Promise.all([
      this.send('Runtime.enable'),
      this.send('Page.enable'),
      this.send('Runtime.addBinding', { name: '__orvaneSend' }),
      this.send('Page.addScriptToEvaluateOnNewDocument', { source: this.scripts.page }),
      this.guardFrames(sessionId),
    ])
  }

  /** The window's own commands, for the parts of the platform layer. */
  send(method: string, params: Record<string, unknown> = {}): Promise<DevtoolsRecord> {
    return this.browser.pipe.send(method, params, this.sessionId)
  }

  /** Loads a page of the application. */
  async load(address: string): Promise<void> {
    this.address = address
    this.forgetPage()
    const { errorText } = await this.send('Page.navigate', { url: address })
    if (errorText)
      this.emit('load-failed', errorText === 'net::ERR_ABORTED' ? ABORTED : FAILED, errorText, address)
    else this.hasCrashed = false
  }

  reload(): void {
    this.load(this.address).catch(error => {
      if (!this.isDestroyed) this.emit('load-failed', FAILED, (error as Error).message, this.address)
    })
  }

  async show(): Promise<void> {
    if (this.isDestroyed) return
    this.isVisible = true
    this.isMinimised = false
    await this.setBounds({ windowState: 'normal' })
    await this.send('Page.bringToFront')
  }

  /** The page goes on at full speed. */
  async hide(): Promise<void> {
    if (this.isDestroyed) return
    this.isVisible = false
    await this.setBounds({ windowState: 'minimized' })
  }

  async focus(): Promise<void> {
    if (!this.isDestroyed) await this.send('Page.bringToFront')
  }

  async toggleFullScreen(): Promise<void> {
    const { bounds } = await this.browser.pipe.send('Browser.getWindowForTarget', { targetId: this.targetId })
    await this.setBounds({ windowState: bounds.windowState === 'fullscreen' ? 'normal' : 'fullscreen' })
  }

  async setBounds(bounds: Record<string, unknown>): Promise<void> {
    const { windowId } = await this.browser.pipe.send('Browser.getWindowForTarget', {
      targetId: this.targetId,
    })
    await this.browser.pipe.send('Browser.setWindowBounds', { windowId, bounds })
  }

  close(): void {
    if (this.isDestroyed || this.isClosing) return
    this.isClosing = true
    // Already gone is as good as closed; the target's end is what counts.
    this.browser.pipe.send('Target.closeTarget', { targetId: this.targetId }).catch(() => {})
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
    const context = this.send('Page.createIsolatedWorld', { frameId: this.targetId, worldName: world })
    const { executionContextId: contextId } = await context
    this.apartListeners.set(callback, heard)
    await this.send('Runtime.addBinding', { name: callback, executionContextName: world })
    await this.send('Runtime.evaluate', { expression: script, contextId })
    return contextId
  }

  /**
   * Sends one message; a window without a page hears nothing. Calls `taken` once the page has dealt with it, or
   * will never do so.
   */
  post(message: unknown[], taken: () => void = () => {}): void {
    this.streams.flush()
    this.pass({ kind: 'text', values: [], texts: [encodeMessage(message)] }, taken)
  }

  /**
   * Sends one more text of a stream, in the parts it came in. `head` names the stream, and comes before the text in the
   * message.
   */
  stream(head: string[], texts: string[], taken: () => void): void {
    this.streams.add(head, texts, taken)
  }

  private pass(message: Message, taken: () => void): void {
    if (this.waiting) this.waiting.push({ message, taken })
    else if (this.receiver && !this.hasCrashed) this.tell(this.receiver, message, taken)
    else taken()
  }

  targetCrashed(reason: string, exitCode: number): void {
    this.hasCrashed = true
    this.forgetPage()
    this.emit('gone', reason, exitCode)
  }

  targetDestroyed(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.isVisible = false
    this.isFocused = false
    this.forgetPage()
    if (!this.hasCrashed) this.emit('gone', 'clean-exit', 0)
    this.emit('closed')
  }

  private listen(event: string, listener: DevtoolsListener): void {
    this.browser.pipe.on(event, this.sessionId, listener)
  }

  /** Puts our script into every frame of a page or frame process before the frame's own code runs. */
  private async guardFrames(sessionId: string): Promise<void> {
    const { pipe } = this.browser
    pipe.on(
      'Target.attachedToTarget',
      sessionId,
      async ({ sessionId: inner, targetInfo, waitingForDebugger }) => {
        try {
          if (targetInfo.type === 'iframe') {
            pipe.on('Runtime.bindingCalled', inner, event => this.heardGuard(JSON.parse(event.payload)))
            await Promise.all([
              pipe.send('Runtime.enable', {}, inner),
              pipe.send('Page.enable', {}, inner),
              this.guardFrames(inner),
              // A document that came with its frame has run already.
              !waitingForDebugger && pipe.send('Runtime.evaluate', { expression: this.scripts.frame }, inner),
            ])
          }
          await pipe.send('Runtime.runIfWaitingForDebugger', {}, inner)
        } catch {
          // The frame went away meanwhile.
        }
      },
    )
    await Promise.all([
      pipe.send('Runtime.addBinding', { name: '__orvaneGuard' }, sessionId),
      pipe.send('Page.addScriptToEvaluateOnNewDocument', { source: this.scripts.frame }, sessionId),
      pipe.send(
        'Target.setAutoAttach',
        { autoAttach: true, waitForDebuggerOnStart: true, flatten: true },
        sessionId,
      ),
    ])
  }

  private heardGuard(message: GuardMessage): void {
    if (message[0] === 'key') this.emit('key', message[1])
    else if (message[0] === 'open') this.emit('open-request', fromBrowserAddress(message[1]))
    else if (message[0] === 'unused-key') this.emit('unused-key', message[1])
    else if (message[0] === 'visible') this.heardVisible(message[1])
    else this.heardFocus(message[1], message[2])
  }

  private heardVisible(visible: boolean): void {
    this.isMinimised = !visible && this.isVisible
    if (!visible || this.isVisible) return
    this.isVisible = true
    this.emit('shown-by-person')
  }

  private heardFocus(hasKeyboard: boolean, address: string): void {
    if (hasKeyboard) {
      this.focusedFrame = { address, isMain: !schemeOf(address).startsWith('orvane-') }
      this.setFocused(true)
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
    this.emit(focused ? 'focus' : 'blur')
  }

  private mainFrameNavigated(address: string): void {
    this.hasPage = true
    this.emit('navigated', address)
    // Only an empty document can get here: other addresses are stopped before they load.
    if (new URL(address).origin !== new URL(this.address).origin) this.reload()
  }

  private forgetPage(): void {
    this.receiver = null
    for (const { taken } of this.waiting ?? []) taken()
    this.waiting = null
    this.unfinishedText = []
    for (const taken of [...this.untaken]) taken()
    this.streams.flush()
  }

  private heardPage(payload: string): void {
    if (payload.startsWith(MORE_FOLLOWS)) {
      this.unfinishedText.push(payload.slice(MORE_FOLLOWS.length))
      return
    }
    const message = decodeText(this.unfinishedText.join('') + payload) as unknown[]
    this.unfinishedText = []
    if (message[0] === 'platform:ready') this.findReceiver()
    else if (message[0] === 'platform:file') this.answerDroppedFile(message[1] as number)
    else this.emit('message', message)
  }

  private findReceiver(): void {
    // The empty page that the window was opened with may have reported before, and messages may wait for it.
    this.forgetPage()
    const waiting: NonNullable<AppWindow['waiting']> = []
    this.waiting = waiting
    const expression =
      '(() => { const it = window.__orvaneReceiver; delete window.__orvaneReceiver; return it })()'
    this.send('Runtime.evaluate', { expression, contextId: this.mainContext })
      .then(({ result }) => {
        // A newer page may have taken this one's place.
        if (this.waiting !== waiting) return
        this.receiver = result.objectId
        this.waiting = null
        for (const { message, taken } of waiting) this.pass(message, taken)
      })
      .catch(() => {
        if (this.waiting === waiting) this.forgetPage()
      })
  }

  /** Tells the page the values and, after them, one more that may be long. `texts` are the parts of that one. */
  private tell(receiver: string, { kind, values, texts }: Message, taken: () => void): void {
    const length = texts.reduce((sum, text) => sum + text.length, 0)
    if (length <= LONGEST_UNPACKED) {
      this.call(receiver, [kind, '', ...values, texts.join('')], taken)
      return
    }
    // Of what the way costs, packing saves far more than it takes: terminal output shrinks to a sixth.
    const packed = pack(texts, length)
    let start = 0
    for (; packed.length - start > PIECE_LENGTH; start += PIECE_LENGTH) {
      this.call(receiver, ['piece', packed.slice(start, start + PIECE_LENGTH)], () => {})
    }
    this.call(receiver, [kind, packed.slice(start), ...values], taken)
  }

  private call(receiver: string, values: string[], taken: () => void): void {
    const settle = () => {
      if (this.untaken.delete(settle)) taken()
    }
    this.untaken.add(settle)
    this.send('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: 'function (...values) { return this(...values) }',
      arguments: values.map(value => ({ value })),
      awaitPromise: true,
      silent: true,
    })
      .then(({ exceptionDetails: failure }) => {
        if (!failure) return
        console.error(
          `[window] The page failed on a message: ${failure.exception?.description ?? failure.text}`,
        )
      })
      // The page this was meant for has gone.
      .catch(() => {})
      .finally(settle)
  }

  private async answerDroppedFile(id: number): Promise<void> {
    const receiver = this.receiver
    const onReceiver = (functionDeclaration: string, ...values: unknown[]) =>
      this.send('Runtime.callFunctionOn', {
        objectId: receiver,
        functionDeclaration,
        arguments: values.map(value => ({ value })),
      })
    let path = ''
    try {
      const { result } = await onReceiver('function (id) { return this.droppedFile(id) }', id)
      path = (await this.send('DOM.getFileInfo', { objectId: result.objectId })).path
    } catch (error) {
      console.error(`[window] A dropped file has no path: ${(error as Error).message}`)
    }
    await onReceiver('function (id, path) { this.answerFile(id, path) }', id, path).catch(() => {})
  }
}

/** Memory that is used again costs far less than new memory for every message. */
const scratch = Buffer.allocUnsafeSlow(8 * 1024 * 1024)
const MOST_BYTES_PER_CHARACTER = 3

/** None of the texts ends within a character. */
function pack(texts: string[], length: number): string {
  const fits = length * MOST_BYTES_PER_CHARACTER <= scratch.length
  const bytes = fits ? scratch : Buffer.allocUnsafe(length * MOST_BYTES_PER_CHARACTER)
  let end = 0
  for (const text of texts) end += bytes.write(text, end)
  return deflateRawSync(bytes.subarray(0, end), { level: 1 }).toString('base64')
}
