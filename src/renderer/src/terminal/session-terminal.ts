import type { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'
import { drawSeldomWhile } from '../../../shared/emulator/drawing'
import { clearLines, drawNow, measureScrollArea, noteOnScreen } from '../../../shared/emulator/internals'
import { resizeKeepingBottom } from '../../../shared/emulator/keep-bottom-resize'
import { OutputFeed } from '../../../shared/emulator/output-feed'
import { restingHistory } from '../../../shared/emulator/resting-lines'
import type { TerminalAttachResult, TerminalSize } from '../../../shared/terminal'
import { cleanTerminalText } from '../../../shared/text/terminal-input'
import { moveWithPicture } from '../design/endless-motion'
import { copyText } from '../ui/copying'
import {
  debugCountPtyResize,
  debugCountWrite,
  debugCountWriteError,
  debugRegisterTerminal,
  debugUnregisterTerminal,
} from './debug-registry'
import { applyFont, createEmulator, fontOptions, type TerminalFont } from './emulator'
import { drawWithGpu, endGpuDrawing, noteHidden } from './gpu-rendering'
import { handleTerminalKey } from './keys'
import { holdTurns } from './opening-turns'
import { onTerminalInput } from './page-events'
import { TerminalResizeManager } from './resize-manager'
import type { TerminalViewProps } from './terminal-view'

/** Asked for when the view's box cannot be measured. */
const FALLBACK_PTY_COLS = 80
const FALLBACK_PTY_ROWS = 30
/** A hidden box may be measured while it is folded away; what is smaller than this is no size to work in. */
const MIN_HIDDEN_FIT_COLS = 20
const MIN_HIDDEN_FIT_ROWS = 5

/** From the confirmed attach until the view follows its box. */
const INITIALISATION_DELAY_MS = 300
const SCROLL_QUIET_MS = 200
/** This close to the end of the buffer counts as the bottom. */
const BOTTOM_SLACK_ROWS = 2

/**
 * The size that terminals have in a box of this size and with this font. Hidden boxes are all alike, so only one of them
 * must be measured.
 */
const knownSizes = new Map<string, TerminalSize>()

function boxOf({ clientWidth, clientHeight }: HTMLElement, font: TerminalFont): string {
  const { fontSize, fontFamily } = fontOptions(font)
  return `${clientWidth} ${clientHeight} ${fontSize} ${fontFamily}`
}

interface ResizeOptions {
  /** Applied now, whatever the buffer's length. */
  immediate?: boolean
  /** What waits for its time is applied first. */
  flush?: boolean
}

/**
 * One view of a terminal that runs in the main process: it attaches, draws, types and keeps the program's size equal
 * to its box. The terminal goes on when the view ends. Until it is shown, it takes in the output without being part of
 * the page.
 */
export class SessionTerminal {
  readonly emulator: Terminal
  /** Called with each piece of output after it was handed to the emulator. */
  onOutput: ((text: string) => void) | null = null

  private readonly feed: OutputFeed
  private readonly openEmulator: (host: HTMLElement, props: TerminalViewProps) => FitAddon
  private readonly restLater: () => void
  /** Null until the emulator has its place in the page. */
  private fit: FitAddon | null = null
  private readonly resizing: TerminalResizeManager
  private readonly boxObserver: ResizeObserver
  private readonly gone = new AbortController()
  private readonly subscriptions: (() => void)[] = []
  /** Called when the emulator has room for more than it was given, or will never parse it. */
  private readonly untaken = new Set<() => void>()

  /** A person may type before there is a shell to read it. Kept key by key: Enter alone starts a new shell. */
  private typedEarly: string[] = []
  private readonly earlyTyping: { dispose(): void }

  private isVisible: boolean
  private isInitialised = false
  private boxSize = { width: 0, height: 0 }
  private ptySize: TerminalSize | null = null
  private scrollTimer: number | null = null
  private resizeSkipped = false
  private wasNearBottom = true

  constructor(
    private readonly id: string,
    private readonly cwd: string,
    private readonly host: HTMLElement,
    private readonly props: () => TerminalViewProps,
  ) {
    this.isVisible = props().visible === true
    const { terminal, open } = createEmulator(props(), knownSizes.get(boxOf(host, props())))
    this.emulator = terminal
    this.openEmulator = open
    this.feed = new OutputFeed(terminal)
    // A person may scroll.
    this.restLater = restingHistory(terminal, () => !this.isVisible)
    this.earlyTyping = terminal.onData(data => {
      this.typedEarly.push(data)
    })
    debugRegisterTerminal(id, terminal)
    this.resizing = new TerminalResizeManager({
      isVisible: () => this.isVisible,
      bufferLength: () => terminal.buffer.normal.length,
      currentSize: () => ({ cols: terminal.cols, rows: terminal.rows }),
      apply: (cols, rows) => this.applyTerminalDimensions({ cols, rows }),
    })
    this.boxObserver = new ResizeObserver(() => this.boxChanged())
    if (this.isVisible) {
      this.takePlace()
      drawWithGpu(terminal)
    }

    const clear = () => {
      // What was printed before is still to be parsed.
      this.feed.afterParsing(() => {
        // Otherwise a view that was scrolled up would not follow what comes next.
        terminal.scrollToBottom()
        clearLines(terminal)
      })
    }
    this.subscriptions.push(
      window.api.onTerminalClear(id, clear),
      window.api.onTerminalCopy(id, text => {
        if (document.hasFocus() && host.contains(document.activeElement))
          void copyText(text, 'what an agent copied')
      }),
      onTerminalInput(id, (text, isPaste) => {
        this.takePlace()
        if (isPaste) terminal.paste(cleanTerminalText(text))
        else terminal.input(text)
      }),
    )

    const { cols, rows } = this.initialSize()
    terminal.resize(cols, rows)
    this.attachOrStart()
  }

  dispose(): void {
    this.gone.abort()
    this.boxObserver.disconnect()
    this.resizing.dispose()
    for (const end of this.subscriptions) end()
    if (this.scrollTimer !== null) window.clearTimeout(this.scrollTimer)
    debugUnregisterTerminal(this.id)
    endGpuDrawing(this.emulator)
    this.emulator.dispose()
    // The program must not wait for a view that has gone.
    for (const settle of [...this.untaken]) settle()
  }

  /** The view came on screen or left it. */
  setVisible(visible: boolean): void {
    if (visible === this.isVisible) return
    this.isVisible = visible
    if (!visible) {
      const { viewportY, length } = this.emulator.buffer.active
      this.wasNearBottom = viewportY + this.emulator.rows >= length - BOTTOM_SLACK_ROWS
      noteHidden(this.emulator)
      this.restLater()
      return
    }
    this.takePlace()
    drawWithGpu(this.emulator)
    const takesKeyboard = this.props().shouldFocusOnShow?.() ?? true
    const holder = document.activeElement
    this.nextFrame(() => {
      // Whoever has turned to something else meanwhile goes on there.
      const isFree = [holder, document.body].includes(document.activeElement)
      if (takesKeyboard && isFree) this.emulator.focus()
      if (!this.isInitialised) return
      applyFont(this.emulator, this.props())
      // Another view may have given the program its own size, and the box may have another one by now.
      this.ptySize = null
      this.boxSize = { width: 0, height: 0 }
      noteOnScreen(this.emulator)
      this.requestResize({ immediate: true, flush: true })
      drawNow(this.emulator)
      this.nextFrame(() => {
        measureScrollArea(this.emulator)
        if (this.wasNearBottom) this.emulator.scrollToBottom()
      })
    })
  }

  /** Nothing lies over the view any more. Meanwhile, the emulator drew nothing and heard of no other size. */
  uncovered(): void {
    if (!this.isVisible || !this.isInitialised) return
    noteOnScreen(this.emulator)
    this.requestResize({ immediate: true, flush: true })
    drawNow(this.emulator)
  }

  fontChanged(): void {
    if (!this.isVisible || !this.isInitialised) return
    applyFont(this.emulator, this.props())
    this.requestResize({ immediate: true })
    measureScrollArea(this.emulator)
  }

  /** The person turns the wheel: the rows must not move under the pointer. */
  noteScrolling(): void {
    if (this.scrollTimer !== null) window.clearTimeout(this.scrollTimer)
    this.scrollTimer = window.setTimeout(() => {
      this.scrollTimer = null
      if (!this.resizeSkipped) return
      this.resizeSkipped = false
      this.requestResize()
    }, SCROLL_QUIET_MS)
  }

  /** The emulator becomes part of the page. */
  private takePlace(): void {
    if (this.fit) return
    this.fit = this.openEmulator(this.host, this.props())
    drawSeldomWhile(() => this.feed.isBehind, this.emulator)
    this.boxObserver.observe(this.host)
  }

  private initialSize(): TerminalSize {
    const fallback = { cols: FALLBACK_PTY_COLS, rows: FALLBACK_PTY_ROWS }
    try {
      const size = this.sizeOfBox()
      const isTooSmall = size && (size.cols < MIN_HIDDEN_FIT_COLS || size.rows < MIN_HIDDEN_FIT_ROWS)
      return !size || (!this.isVisible && isTooSmall) ? fallback : size
    } catch (error) {
      console.error('Failed to fit terminal initially:', error)
      return fallback
    }
  }

  private sizeOfBox(): TerminalSize | null {
    const { clientWidth, clientHeight } = this.host
    if (clientWidth === 0 || clientHeight === 0) return null
    const box = boxOf(this.host, this.props())
    const known = knownSizes.get(box)
    if (known && !this.fit) return known
    this.takePlace()
    const size = this.getProposedDimensions()
    if (size) knownSizes.set(box, size)
    return size
  }

  private attachOrStart(): void {
    const { id, cwd, emulator } = this
    const attached = window.api
      .createTerminal(id, cwd, emulator.cols, emulator.rows, this.props().shell)
      .then(answer => this.attach(answer))
      .catch(error => this.offerToOpenAgain(error))
    void holdTurns(attached)
  }

  private offerToOpenAgain(error: Error): void {
    this.warn('the terminal could not be opened:', error)
    if (this.gone.signal.aborted) return
    this.offer(`The terminal could not be opened: ${error.message} · Press Enter to try again`, () => {
      this.emulator.reset()
      this.typedEarly = []
      this.attachOrStart()
    })
  }

  /** Says something in the terminal, and does what it offers on Enter. */
  offer(notice: string, act: () => void): void {
    const { active, normal } = this.emulator.buffer
    const leaveProgram = active.type === 'alternate' ? '\x1b[?1049l' : ''
    const nextRow = normal.cursorX > 0 ? '\r\n' : ''
    this.emulator.write(`${leaveProgram}${nextRow}\x1b[2m── ${notice} ──\x1b[0m\r\n`)
    const enter = this.emulator.onData(data => {
      if (data !== '\r') return
      enter.dispose()
      act()
    })
  }

  private async attach(answer: TerminalAttachResult): Promise<void> {
    const { id, emulator } = this
    if (this.gone.signal.aborted) return window.api.terminalAttached(id, answer.attachToken)
    const restored = this.restore(answer).catch(error => this.warn('history restore failed:', error))
    emulator.attachCustomKeyEventHandler(event => handleTerminalKey(event, emulator, this.props()))
    const type = (data: string) => {
      // An emulator also answers what programs ask of it. Where two show the same terminal, one answer is enough.
      if (this.isVisible || !this.props().disablePtyResize) window.api.writeTerminal(id, data)
    }
    this.earlyTyping.dispose()
    for (const data of this.typedEarly) type(data)
    emulator.onData(type)
    emulator.onRender(moveWithPicture)
    // The old way to report the mouse. Beyond column 95 it takes bytes that are no text, which would be misread.
    emulator.onBinary(data => /^[\0-\x7f]*$/.test(data) && type(data))
    // First listen, then confirm: what was held back since the snapshot comes right after.
    this.subscriptions.push(window.api.onTerminalData(id, data => this.write(data)))
    window.api.terminalAttached(id, answer.attachToken)
    window.setTimeout(() => restored.then(() => this.initialise()), INITIALISATION_DELAY_MS)
  }

  /** Done once all of it stands there: resized before, the emulator would put its rows onto each other. */
  private async restore({ snapshot, snapshotSize }: TerminalAttachResult): Promise<void> {
    if (snapshotSize) this.emulator.resize(snapshotSize.cols, snapshotSize.rows)
    if (snapshot !== null) await new Promise<void>(resolve => this.feed.write(snapshot, resolve))
  }

  private initialise(): void {
    if (this.gone.signal.aborted) return
    this.isInitialised = true
    this.fontChanged()
  }

  /** Answers a promise that is kept when there is room for more: the program waits while there is not. */
  private write(text: string): Promise<void> {
    debugCountWrite(this.id, text.length)
    return new Promise(resolve => {
      const settle = () => {
        this.untaken.delete(settle)
        resolve()
      }
      this.untaken.add(settle)
      try {
        this.feed.write(text, settle)
      } catch (error) {
        debugCountWriteError()
        this.warn('write failed:', error)
        settle()
      }
      try {
        this.onOutput?.(text)
      } catch (error) {
        console.error('Failed to detect terminal notification:', error)
      }
    })
  }

  private boxChanged(): void {
    if (!this.isInitialised || !this.followsBox()) return
    if (this.isVisible && this.scrollTimer !== null) {
      this.resizeSkipped = true
      return
    }
    const width = Math.round(this.host.clientWidth)
    const height = Math.round(this.host.clientHeight)
    if (width === this.boxSize.width && height === this.boxSize.height) return
    this.boxSize = { width, height }
    this.requestResize()
  }

  /** A hidden terminal is measured when it comes back, unless another view shows it meanwhile. */
  private followsBox(): boolean {
    return this.isVisible || this.props().disablePtyResize === true
  }

  private requestResize({ immediate, flush }: ResizeOptions = {}): void {
    if (flush) this.resizing.flush()
    const size = this.getProposedDimensions()
    if (!size) return
    if (immediate) this.applyTerminalDimensions(size)
    else this.resizing.resize(size.cols, size.rows, false)
  }

  private getProposedDimensions(): TerminalSize | null {
    if (this.host.clientWidth === 0 || this.host.clientHeight === 0) return null
    const size = this.fit?.proposeDimensions()
    return size && Number.isFinite(size.cols) && Number.isFinite(size.rows) ? size : null
  }

  private applyTerminalDimensions({ cols, rows }: TerminalSize): void {
    const { emulator, id } = this
    if (!this.followsBox()) return
    if (cols !== emulator.cols || rows !== emulator.rows) {
      resizeKeepingBottom(emulator, cols, rows)
      drawNow(emulator)
      this.nextFrame(() => measureScrollArea(emulator))
    }
    if (this.props().disablePtyResize || (cols === this.ptySize?.cols && rows === this.ptySize.rows)) return
    this.ptySize = { cols, rows }
    debugCountPtyResize(id)
    window.api.resizeTerminal(id, cols, rows).catch(error => this.warn('resize failed:', error))
  }

  private nextFrame(task: () => void): void {
    window.requestAnimationFrame(() => {
      if (!this.gone.signal.aborted) task()
    })
  }

  private warn(what: string, error: unknown): void {
    console.error(`[Terminal ${this.id.slice(0, 8)}] ${what}`, error)
  }
}
