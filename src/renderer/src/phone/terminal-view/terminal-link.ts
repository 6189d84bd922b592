import { type ITheme, Terminal } from '@xterm/xterm'
import { createStore } from 'zustand/vanilla'
import { drawSeldomWhile, measureScrollAreaOncePerFrame } from '../../../../shared/emulator/drawing'
import { screenRowText } from '../../../../shared/emulator/emulator'
import {
  drawNothingWhile,
  followOutput,
  keepProgramsOnScreen,
  measureScrollArea,
} from '../../../../shared/emulator/internals'
import { keepLinks } from '../../../../shared/emulator/links'
import { OutputFeed } from '../../../../shared/emulator/output-feed'
import { parseInTurns } from '../../../../shared/emulator/parsing'
import { countEmojiAsWide } from '../../../../shared/emulator/widths'
import { mentionNameFor } from '../../../../shared/organisation/session-catalog'
import {
  NOT_TYPED_MESSAGE,
  PHONE_API,
  PHONE_INPUT_FRESH_MS,
  type PhoneTerminalInput,
  type PhoneTerminalMessage,
} from '../../../../shared/phone/api'
import { screenMarks } from '../../../../shared/phone/screen-marks'
import type { PhoneRole } from '../../../../shared/phone/state'
import { showToast } from '../../ui/notices/toast'
import { LiveSocket } from '../requests/live-socket'
import { macTime } from '../requests/mac-clock'
import { newRequestId } from '../requests/repeating'
import { keyName } from './keys'
import { keepScreen, type LastScreen, screenBefore } from './last-screens'
import { OnItsWay } from './on-its-way'
import { findRows, type ReadRows, readRows } from './read-rows'

export const FONT_SIZE = 13
const FALLBACK_FONT = 'Menlo, "SF Mono", Monaco, "Courier New", monospace'
export const FONT = `"ORVA Phone Mono", ${FALLBACK_FONT}`
export const FONT_FACE = `${FONT_SIZE}px "ORVA Phone Mono"`
const SCROLLBACK_LINES = 5000
const STABLE_MS = 10_000
const NOTICE_MS = 4000
const ARROW = /^\x1b[[O][A-D]$/
/** It doesn't bring back a cursor that was hidden. */
const RESET = '\x1bc\x1b[?25h'
const LEAVE_OTHER_SCREEN = '\x1b[?47l'

export interface TerminalState {
  status: 'connecting' | 'live' | 'closed' | 'exited'
  /** That of the terminal on the Mac. Null until a screen can be shown, be it the one from before. */
  size: { cols: number; rows: number } | null
  /** What the Mac lets this connection do. */
  role: PhoneRole | null
  /** Whether its program asks for something that nobody may see. */
  asksSecret: boolean
  /** What has been on its way for longer than a moment. */
  sending: 'input' | 'scrolling' | null
  /** What it refused just now. */
  notice: string | null
  /** Grows when the letters change. */
  fontVersion: number
  /** Grows at most once a frame, when something on the screen has changed. */
  screenVersion: number
  /** How often the person went to the end. Where the screen is larger than its place, that moves, too. */
  endings: number
}

/** A session's terminal as the Mac has it, drawn here at its own size. */
export class TerminalLink {
  readonly state = createStore<TerminalState>(() => ({
    status: 'connecting',
    size: null,
    role: null,
    asksSecret: false,
    sending: null,
    notice: null,
    fontVersion: 0,
    screenVersion: 0,
    endings: 0,
  }))
  readonly emulator: Terminal
  /** Called with the id of a line that was typed. */
  onTyped: ((requestId: string) => void) | null = null
  /** A key goes to the Mac that may answer an agent's question, or dismiss it. */
  onKeyThatAnswers: (() => void) | null = null
  /** The screen is as on the Mac, and what is typed gets there. */
  onLive: (() => void) | null = null
  /** The Mac doesn't type what has this id; without one, nothing that is on its way. */
  onRefused: ((requestId?: string) => void) | null = null

  private readonly feed: OutputFeed
  private readonly socket: LiveSocket
  private readonly onItsWay = new OnItsWay({
    onSlow: ({ type }) => this.state.setState({ sending: type === 'wheel' ? 'scrolling' : 'input' }),
    onMissed: requestId => this.refused(requestId, NOT_TYPED_MESSAGE),
    onLost: () => this.socket.renew(),
    onSettled: () => {
      this.state.setState({ sending: null })
      // It may be opening just now.
      if (this.hasEnded) queueMicrotask(() => this.socket.end())
    },
  })
  /** When the last good connection ended. */
  private brokeAt = 0
  private noticeTimer: ReturnType<typeof setTimeout> | undefined
  private frame = 0
  private hasEnded = false
  /** The terminal's rows when the person last saw them. */
  private drawn: string[] = []
  private isReadingOnScreen = false
  /** How many of the Mac's pictures are being taken in. */
  private redraws = 0
  /** What the person was reading when the first of them came; null at the end. */
  private read: ReadRows | null = null

  constructor(
    private readonly sessionId: string,
    host: HTMLElement,
    readonly theme: ITheme,
  ) {
    this.emulator = openEmulator(host, theme)
    this.feed = new OutputFeed(this.emulator)
    drawSeldomWhile(() => this.feed.isBehind, this.emulator)
    drawNothingWhile(() => this.isRedrawing, this.emulator)
    this.emulator.onWriteParsed(this.screenChanged)
    this.emulator.onScroll(this.screenChanged)
    this.emulator.onResize(this.screenChanged)
    this.emulator.onRender(() => this.noteDrawn())
    void this.loadFont()
    const before = screenBefore(sessionId)
    if (before) this.redraw(before)
    this.socket = new LiveSocket(`${PHONE_API.terminal}?${new URLSearchParams({ session: sessionId })}`, {
      stableMs: STABLE_MS,
      onOpening: () => this.pause('connecting'),
      onOpen: () => {
        for (const input of this.onItsWay.again()) this.socket.send(input)
      },
      onMessage: message => this.hear(message as PhoneTerminalMessage),
      onClosed: () => this.pause('closed'),
    })
    this.socket.renew()
  }

  /** The lines in here are those of neither before nor now. */
  get isRedrawing(): boolean {
    return this.redraws > 0
  }

  /** The person reads something above the end of a screen that is larger than its place. Nothing moves it away. */
  get isReading(): boolean {
    return this.isReadingOnScreen
  }

  set isReading(isReading: boolean) {
    const { buffer, modes } = this.emulator
    const { type, viewportY, baseY } = buffer.active
    // A program that has its own history stops following its end once somebody scrolls in there.
    const scrollsItself = type === 'alternate' && modes.mouseTrackingMode !== 'none'
    if (scrollsItself && isReading !== this.isReadingOnScreen) this.scrollLines(isReading ? -1 : 1)
    this.isReadingOnScreen = isReading
    if (viewportY === baseY) followOutput(this.emulator, !isReading)
  }

  /** Types a key for what the screen shows now. It arrives once, or the person hears that it didn't. */
  type(data: string): void {
    if (data !== '' && !this.sendSoon(this.inputOf(data))) this.say(`${keyName(data)}: ${NOT_TYPED_MESSAGE}`)
  }

  /**
   * Types a text and sends it with Enter. Answers whether it is on its way. `requestId` is for whoever asks later what became
   * of it; without one, the text isn't kept for a moment.
   */
  typeLine(text: string, requestId?: string): boolean {
    const input = { ...this.inputOf(text, requestId), enter: true } as const
    return requestId === undefined ? this.send(input) : this.sendSoon(input)
  }

  /** Asks whether a line was typed. If it wasn't, it won't be. */
  askFor(requestId: string): void {
    if (!this.onItsWay.has(requestId)) this.send({ type: 'ask', requestId })
  }

  /** A program that draws the whole screen itself has its own history, which it is asked for. */
  scrollLines(rows: number): void {
    if (this.emulator.buffer.active.type !== 'alternate') this.emulator.scrollLines(rows)
    else this.send({ type: 'wheel', rows, requestId: newRequestId() })
  }

  scrollToEnd(): void {
    this.scrollLines(SCROLLBACK_LINES)
    this.showEnd()
  }

  private showEnd(): void {
    this.read = null
    this.isReading = false
    this.emulator.scrollToBottom()
    this.state.setState(({ endings }) => ({ endings: endings + 1 }))
  }

  private inputOf(data: string, requestId: string = newRequestId()) {
    // As every terminal does. What the person hasn't seen yet, they see now.
    this.showEnd()
    const until = macTime(Date.now() + PHONE_INPUT_FRESH_MS)
    return { type: 'input', data, requestId, until, seen: screenMarks(this.drawn) } as const
  }

  private noteDrawn(): void {
    const { emulator } = this
    const { baseY, viewportY } = emulator.buffer.active
    if (viewportY < baseY || this.isRedrawing) return
    this.drawn = Array.from({ length: emulator.rows }, (_, row) => screenRowText(emulator, row))
  }

  private send(input: PhoneTerminalInput): boolean {
    if (!this.socket.send(input)) return false
    this.noteAnswer(input)
    this.onItsWay.add(input)
    return true
  }

  /** A connection that has just broken is mostly back before anybody notices. */
  private sendSoon(input: PhoneTerminalInput): boolean {
    if (this.send(input)) return true
    if (Date.now() - this.brokeAt >= PHONE_INPUT_FRESH_MS) return false
    this.noteAnswer(input)
    this.onItsWay.wait(input)
    return true
  }

  private noteAnswer(input: PhoneTerminalInput): void {
    if (input.type === 'input' && (input.enter || !ARROW.test(input.data))) this.onKeyThatAnswers?.()
  }

  private pause(status: 'connecting' | 'closed'): void {
    this.onItsWay.pause()
    const before = this.state.getState().status
    if (before === 'live') this.brokeAt = Date.now()
    // A shell that has ended is asked for again and again. Nothing of that is to be seen.
    if (before !== 'exited') this.state.setState({ status })
  }

  private refused(requestId: string, message: string): void {
    const key = this.onItsWay.settle(requestId)
    this.onRefused?.(requestId)
    this.say(key === null ? message : `${keyName(key)}: ${message}`)
  }

  say(notice: string): void {
    if (this.hasEnded) {
      const name = mentionNameFor(this.sessionId)
      showToast({ tone: 'failed', text: name ? `${name}: ${notice}` : notice })
      return
    }
    clearTimeout(this.noticeTimer)
    this.state.setState({ notice })
    this.noticeTimer = setTimeout(() => this.state.setState({ notice: null }), NOTICE_MS)
  }

  /** What is on its way is still heard of: whoever has left the terminal believes it typed. */
  end(): void {
    this.hasEnded = true
    if (this.onItsWay.isEmpty) this.socket.end()
    clearTimeout(this.noticeTimer)
    cancelAnimationFrame(this.frame)
    if (this.state.getState().size && !this.isRedrawing) keepScreen(this.sessionId, this.emulator)
    this.emulator.dispose()
  }

  private hear(message: PhoneTerminalMessage): void {
    if (this.hasEnded && !('requestId' in message || message.type === 'error')) return
    switch (message.type) {
      case 'snapshot': {
        this.redraw(message)
        this.socket.noteGood()
        this.state.setState({ status: 'live', role: message.role, asksSecret: message.asksSecret })
        this.onItsWay.resume()
        this.onLive?.()
        return
      }
      case 'output':
        this.feed.write(message.data, () => {})
        return
      case 'secret':
        this.state.setState({ asksSecret: message.asksSecret })
        return
      case 'size':
        this.feed.afterParsing(() => this.resize(message))
        return
      case 'exit':
        this.state.setState({ status: 'exited' })
        return
      case 'typed':
        this.onItsWay.settle(message.requestId)
        this.onTyped?.(message.requestId)
        return
      case 'refused':
        this.refused(message.requestId, message.message)
        return
      case 'error':
        // Whatever was refused is not on its way any more.
        this.onItsWay.settleAll()
        this.onRefused?.()
        this.say(message.message)
    }
  }

  /** Takes in a history and screen in place of what is here. What the person reads stays where it is. */
  private redraw({ cols, rows, data }: LastScreen): void {
    const { emulator } = this
    emulator.resize(cols, rows)
    const { viewportY, baseY } = emulator.buffer.active
    if (!this.isRedrawing) {
      this.read = this.isReading || viewportY < baseY ? readRows(emulator, viewportY) : null
    }
    this.redraws++
    // In one text, so that nothing from before comes behind it.
    this.feed.write(RESET + data, () => {})
    this.feed.afterParsing(() => {
      this.redraws--
      if (this.isRedrawing || this.hasEnded) return
      if (this.read) emulator.scrollToLine(findRows(this.read, emulator))
      this.isReading = this.isReadingOnScreen
      emulator.refresh(0, emulator.rows - 1)
      const { cols, rows } = emulator
      this.state.setState({ size: { cols, rows } })
      this.screenChanged()
    })
  }

  private resize({ cols, rows }: { cols: number; rows: number }): void {
    if (this.hasEnded) return
    this.emulator.resize(cols, rows)
    this.state.setState({ size: { cols, rows } })
  }

  private readonly screenChanged = () => {
    if (this.frame !== 0) return
    this.frame = requestAnimationFrame(() => {
      this.frame = 0
      if (this.isRedrawing) return
      this.state.setState(({ screenVersion }) => ({ screenVersion: screenVersion + 1 }))
    })
  }

  /** Until it is there, the phone's own letters do. */
  private async loadFont(): Promise<void> {
    const faces = await document.fonts.load(FONT_FACE).catch(() => [])
    if (this.hasEnded || faces.length === 0) return
    this.emulator.options.fontFamily = FONT
    measureScrollArea(this.emulator)
    this.state.setState(({ fontVersion }) => ({ fontVersion: fontVersion + 1 }))
  }
}

function openEmulator(host: HTMLElement, theme: ITheme): Terminal {
  const terminal = new Terminal({
    allowProposedApi: true,
    cursorBlink: false,
    cursorInactiveStyle: 'block',
    // Everything is typed by the key bar and the line.
    disableStdin: true,
    fontFamily: document.fonts.check(FONT_FACE) ? FONT : FALLBACK_FONT,
    fontSize: FONT_SIZE,
    scrollback: SCROLLBACK_LINES,
    // Agents repaint their whole screen. What they clear stays in the history.
    scrollOnEraseInDisplay: true,
    theme,
  })
  terminal.open(host)
  // This one never gets the keyboard, and until then the emulator draws no cursor unless a program leaves a screen.
  terminal.write(LEAVE_OTHER_SCREEN)
  countEmojiAsWide(terminal)
  keepProgramsOnScreen(terminal)
  measureScrollAreaOncePerFrame(terminal)
  keepLinks(terminal)
  parseInTurns(terminal, error => console.error('[phone] The emulator failed on some output:', error))
  return terminal
}
