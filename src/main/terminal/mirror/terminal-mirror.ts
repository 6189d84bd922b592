import headless, { type Terminal } from '@xterm/headless'
import { AGENT_KINDS, type AgentKind } from '../../../shared/agents'
import { asksYesOrNo } from '../../../shared/commands/prompt'
import { screenRowText } from '../../../shared/emulator/emulator'
import { clearLines, keepProgramsOnScreen, onlyRead } from '../../../shared/emulator/internals'
import { resizeKeepingBottom } from '../../../shared/emulator/keep-bottom-resize'
import { keepLinks } from '../../../shared/emulator/links'
import { OutputFeed } from '../../../shared/emulator/output-feed'
import { parseInTurns } from '../../../shared/emulator/parsing'
import { restingHistory } from '../../../shared/emulator/resting-lines'
import { countEmojiAsWide } from '../../../shared/emulator/widths'
import type { TerminalSize, TerminalSnapshot } from '../../../shared/terminal'
import { joinWrapped } from '../../agent-programs/screen/rows'
import type { ScreenStatus } from '../../agent-programs/screen/screen-status'
import type { TerminalScreen } from '../../agent-programs/screen/terminal-screen'
import type { TerminalManager } from '../terminal-manager'
import { EmulatorScreen } from './emulator-screen'
import { type EraseStats, EraseStatsWindow, formatEraseStats, formatEraseStatsForResize } from './erase-stats'
import { leaveProgram } from './leave-program'
import { ScreenReaders } from './screen-readers'
import { diskSnapshot, liveSnapshot, MIRROR_SCROLLBACK } from './snapshot'
import { UnfinishedSequence } from './unfinished-sequence'
import { wheelReports } from './wheel-reports'

const DEFAULT_COLS = 80
const DEFAULT_ROWS = 30
/** The longest wait for the emulator to finish parsing. */
const FLUSH_TIMEOUT_MS = 1000
/** A view would never show what its snapshot lacks, so on a busy machine it had better come late. */
const VIEW_TIMEOUT_MS = 10_000
/** The parameter of erase in display that deletes the history. */
const ERASE_SCROLLBACK_PARAM = 3
/** By this code, programs write texts to the clipboard. */
const CLIPBOARD = 52
/** The mode in which programs take pastes. */
const BRACKETED_PASTE = 2004
/** What a tmux turns off right before that as it starts, since version 3.4. It leaves that on, whatever runs in it (seen in 3.5a). */
const UTF8_MOUSE = 1005

export interface ResizeNotice {
  cols: number
  rows: number
  /** Lines of history and screen, and of history alone, before and after. */
  delta: { lenBefore: number; lenAfter: number; baseYBefore: number; baseYAfter: number }
  /** What the program moved and erased in the minute before, when it did. */
  eraseStats?: string
}

interface Mirror {
  terminal: Terminal
  feed: OutputFeed
  screen: TerminalScreen
  lastOutputAt: number
  outputCount: number
  exited: boolean
  /** What was printed before the mirror was attached is missing from it. */
  partial: boolean
  title: string | undefined
  eraseStats: EraseStatsWindow
  unfinished: UnfinishedSequence
  /** Saved history is being laid in, which counts for nothing. */
  seeding: boolean
  /** What the screen shows since it last changed, once somebody has asked. */
  status: ScreenStatus | undefined
  /** The program in front has had its cursor in an agent's input box. */
  cursorTells: boolean
  /** When somebody last typed while it could stand in this agent's. */
  boxesFoundAt: Map<AgentKind, number>
  takesPastesSince: number
  /** A tmux takes them, for all that runs in it. */
  isPasteOfTmux: boolean
  /** The mode that was turned off last, if none was turned on since. */
  modeLeft: number | undefined
}

/**
 * The main process's own picture of every terminal, whether or not a window shows it: an emulator for each, fed with
 * all its output.
 */
export class TerminalMirror extends ScreenReaders {
  /** A program erased a terminal's history. */
  onScrollbackErased: (id: string) => void = () => {}
  /** A program wants this in the clipboard. What it wants to read from there, it never gets. */
  onCopied: (id: string, text: string) => void = () => {}
  onResized: (id: string, notice: ResizeNotice) => void = () => {}
  /** A program gave its terminal another title. */
  onTitled: (title: string) => void = () => {}

  private readonly mirrors = new Map<string, Mirror>()

  constructor(
    private readonly terminals: Pick<TerminalManager, 'events' | 'getSize' | 'hasTerminal' | 'awaitReader'>,
    private readonly now: () => number = Date.now,
  ) {
    super()
    terminals.events.on('created', (id, cols, rows) => this.created(id, { cols, rows }))
    terminals.events.on('resized', (id, cols, rows) => this.resized(id, { cols, rows }))
    terminals.events.on('output', (id, data) => this.received(id, data))
    terminals.events.on('typed', id => this.noteCursor(id))
    terminals.events.on('exited', id => {
      const mirror = this.mirrors.get(id)
      if (mirror) mirror.exited = true
    })
  }

  /** Starts mirroring, also before there is a shell. */
  attach(id: string, size?: TerminalSize): void {
    if (this.mirrors.has(id)) return
    const { cols, rows } = size ?? this.terminals.getSize(id) ?? { cols: DEFAULT_COLS, rows: DEFAULT_ROWS }
    const terminal = new headless.Terminal({
      cols,
      rows,
      scrollback: MIRROR_SCROLLBACK,
      // As in the windows, or a cleared screen would leave the two histories unequal.
      scrollOnEraseInDisplay: true,
      allowProposedApi: true,
    })
    countEmojiAsWide(terminal)
    keepProgramsOnScreen(terminal)
    keepLinks(terminal)
    parseInTurns(terminal, error => console.error(`[TerminalMirror] ${id} could not be drawn:`, error))
    restingHistory(terminal)
    const mirror: Mirror = {
      terminal,
      feed: new OutputFeed(terminal),
      screen: new EmulatorScreen(terminal),
      lastOutputAt: 0,
      outputCount: 0,
      exited: false,
      partial: this.terminals.hasTerminal(id),
      title: undefined,
      eraseStats: new EraseStatsWindow(),
      unfinished: new UnfinishedSequence(),
      seeding: false,
      status: undefined,
      cursorTells: false,
      boxesFoundAt: new Map(),
      takesPastesSince: 0,
      isPasteOfTmux: false,
      modeLeft: undefined,
    }
    terminal.onResize(() => {
      mirror.status = undefined
    })
    terminal.onTitleChange(title => {
      if (title === mirror.title) return
      mirror.title = title
      this.onTitled(title)
    })
    terminal.parser.registerCsiHandler({ prefix: '?', final: 'h' }, parameters => {
      if (parameters.includes(BRACKETED_PASTE)) {
        mirror.takesPastesSince = this.now()
        mirror.isPasteOfTmux = mirror.modeLeft === UTF8_MOUSE
      }
      mirror.modeLeft = undefined
      return false
    })
    // Programs leave this mode when they end, and shells before they start one.
    terminal.parser.registerCsiHandler({ prefix: '?', final: 'l' }, parameters => {
      if (parameters.includes(BRACKETED_PASTE)) mirror.cursorTells = false
      mirror.modeLeft = parameters.at(-1) as number
      return false
    })
    terminal.parser.registerOscHandler(CLIPBOARD, data => {
      const text = copiedText(data)
      if (text !== null && !mirror.seeding) this.onCopied(id, text)
      return true
    })
    this.countErases(id, mirror)
    this.mirrors.set(id, mirror)
  }

  /**
   * Lays saved history and a marker line into a mirror that no program has written to, and leaves its screen empty:
   * an agent that begins by erasing every row would wipe what still stands there.
   */
  async seed(id: string, size: TerminalSize, history: string, marker: string): Promise<void> {
    this.attach(id, size)
    const mirror = this.mirrors.get(id)!
    const { terminal } = mirror
    if (terminal.cols !== size.cols || terminal.rows !== size.rows) terminal.resize(size.cols, size.rows)
    mirror.seeding = true
    await written(terminal, history)
    await written(terminal, `${cursorBelowContent(terminal)}${marker}\x1b[2J\x1b[H`)
    mirror.seeding = false
    mirror.status = undefined
    mirror.eraseStats.reset()
  }

  /**
   * History and screen as they are after all output announced so far and before any later. `forDisk` leaves out what
   * only the running program needs.
   */
  snapshot(id: string, { forDisk = false } = {}): Promise<TerminalSnapshot | null> {
    const mirror = this.mirrors.get(id)
    if (!mirror) return Promise.resolve(null)
    // The emulator has taken it in, but shows nothing of it yet.
    const unfinished = mirror.unfinished.text
    const draw = () => {
      if (this.mirrors.get(id) !== mirror) return null
      return onlyRead(() =>
        forDisk ? diskSnapshot(mirror.terminal) : liveSnapshot(mirror.terminal, unfinished),
      )
    }
    return this.afterParsing(mirror, draw, forDisk ? FLUSH_TIMEOUT_MS : VIEW_TIMEOUT_MS)
  }

  /** What takes the terminal back from a program that has ended without doing so: see `leaveProgram`. */
  async leaveProgram(id: string): Promise<string> {
    const mirror = this.mirrors.get(id)
    if (!mirror) return ''
    return this.afterParsing(mirror, () =>
      this.mirrors.get(id) === mirror ? leaveProgram(mirror.terminal) : '',
    )
  }

  /** Resolves when the readers see all output announced so far. */
  async flush(id: string): Promise<void> {
    const mirror = this.mirrors.get(id)
    if (mirror) await this.afterParsing(mirror, () => {})
  }

  /** Drops history and screen but for the cursor's row, as the windows do when a person clears a terminal. */
  clear(id: string): void {
    const mirror = this.mirrors.get(id)
    // What is not parsed yet was printed before, too.
    mirror?.feed.afterParsing(() => {
      clearLines(mirror.terminal)
      mirror.status = undefined
    })
  }

  detach(id: string): void {
    this.mirrors.get(id)?.terminal.dispose()
    this.mirrors.delete(id)
  }

  disposeAll(): void {
    for (const id of this.ids()) this.detach(id)
  }

  has(id: string): boolean {
    return this.mirrors.has(id)
  }

  ids(): string[] {
    return [...this.mirrors.keys()]
  }

  isPartial(id: string): boolean {
    return this.mirrors.get(id)?.partial ?? false
  }

  hasExited(id: string): boolean {
    return this.mirrors.get(id)?.exited ?? false
  }

  lastOutputAt(id: string): number {
    const mirror = this.mirrors.get(id)
    if (!mirror) return 0
    // Where the clock was set back, the terminal would not count as quiet before that time comes again.
    mirror.lastOutputAt = Math.min(mirror.lastOutputAt, this.now())
    return mirror.lastOutputAt
  }

  /** Chunks so far: shows a change also between two of the same millisecond. */
  outputCount(id: string): number {
    return this.mirrors.get(id)?.outputCount ?? 0
  }

  /** Asked for every session over and over, so a screen that has not changed is not read again. */
  override screenStatus(id: string): ScreenStatus {
    const mirror = this.mirrors.get(id)
    if (!mirror || mirror.feed.isBehind) return super.screenStatus(id)
    mirror.status ??= super.screenStatus(id)
    return mirror.status
  }

  /** The cursor stands in an agent's input box, whichever agent's it is. */
  awaitsMessage(id: string): boolean {
    return AGENT_KINDS.some(agent => this.hasCursorInBox(id, agent))
  }

  /** When somebody last typed into what may have been this agent's input box. */
  boxFoundAt(id: string, agent: AgentKind): number {
    return this.mirrors.get(id)?.boxesFoundAt.get(agent) ?? 0
  }

  /** Whether the program in front takes pastes. Null where a tmux takes them for it, and tells nobody what it wants. */
  bracketedPaste(id: string): boolean | null {
    const mirror = this.mirrors.get(id)
    if (!mirror?.terminal.modes.bracketedPasteMode) return false
    return mirror.isPasteOfTmux ? null : true
  }

  /** Whoever takes pastes reads whole texts, and can be asked for something else. */
  asksYesOrNo(id: string): boolean {
    const screen = this.screenOf(id)
    if (!screen || (this.bracketedPaste(id) ?? this.awaitsMessage(id))) return false
    const rows = screen.shown().slice(0, screen.cursorRow() + 1)
    const start = rows.findLastIndex(row => !row.continuesAbove)
    return asksYesOrNo(joinWrapped(rows.slice(start)).join(''))
  }

  /** The program wants to hear whether the person has turned to it. */
  reportsFocus(id: string): boolean {
    return this.mirrors.get(id)?.terminal.modes.sendFocusMode ?? false
  }

  /** When a program last said that it takes pastes. */
  takesPastesSince(id: string): number {
    return this.mirrors.get(id)?.takesPastesSince ?? 0
  }

  /** How the program hears that the mouse's wheel was turned by so many rows; empty if it doesn't listen. */
  wheelReports(id: string, rows: number): string {
    const terminal = this.mirrors.get(id)?.terminal
    return terminal ? wheelReports(terminal, rows) : ''
  }

  override title(id: string): string | undefined {
    return this.mirrors.get(id)?.title
  }

  size(id: string): TerminalSize | undefined {
    const terminal = this.mirrors.get(id)?.terminal
    return terminal && { cols: terminal.cols, rows: terminal.rows }
  }

  lineCount(id: string): number {
    return this.mirrors.get(id)?.terminal.buffer.active.length ?? 0
  }

  eraseStats(id: string): EraseStats | undefined {
    const mirror = this.mirrors.get(id)
    return mirror?.eraseStats.read(this.now(), mirror.terminal)
  }

  eraseStatsSummary(id: string): string | undefined {
    const stats = this.eraseStats(id)
    return stats && formatEraseStats(stats)
  }

  protected screenOf(id: string): TerminalScreen | undefined {
    return this.mirrors.get(id)?.screen
  }

  override isCursorTelling(id: string): boolean {
    return this.mirrors.get(id)?.cursorTells ?? false
  }

  /** Whoever opens a panel presses a key before, and that still finds the cursor in the input box. */
  private noteCursor(id: string): void {
    const mirror = this.mirrors.get(id)
    if (!mirror || mirror.cursorTells || mirror.feed.isBehind) return
    for (const agent of AGENT_KINDS) {
      if (this.hasCursorInBox(id, agent) !== false) mirror.boxesFoundAt.set(agent, this.now())
    }
    mirror.cursorTells = this.awaitsMessage(id)
  }

  private created(id: string, size: TerminalSize): void {
    this.attach(id, size)
    const mirror = this.mirrors.get(id)!
    mirror.exited = false
    mirror.partial = false
    mirror.eraseStats.reset()
    if (isNewSize(mirror.terminal, size)) resizeKeepingBottom(mirror.terminal, size.cols, size.rows)
  }

  private resized(id: string, size: TerminalSize): void {
    const mirror = this.mirrors.get(id)
    if (!mirror || !isNewSize(mirror.terminal, size)) return
    const { terminal } = mirror
    const { cols, rows } = terminal
    const eraseStats = formatEraseStatsForResize(
      mirror.eraseStats.read(this.now(), { cols, rows }),
      cols,
      rows,
    )
    const { length: lenBefore, baseY: baseYBefore } = terminal.buffer.active
    resizeKeepingBottom(terminal, size.cols, size.rows)
    const { length: lenAfter, baseY: baseYAfter } = terminal.buffer.active
    this.onResized(id, {
      ...size,
      delta: { lenBefore, lenAfter, baseYBefore, baseYAfter },
      ...(eraseStats === undefined ? {} : { eraseStats }),
    })
  }

  private received(id: string, data: string): void {
    const mirror = this.mirrors.get(id)
    if (!mirror) return
    mirror.lastOutputAt = this.now()
    mirror.outputCount++
    mirror.status = undefined
    mirror.unfinished.add(data)
    mirror.feed.write(data, this.terminals.awaitReader(id, data.length))
  }

  /** Watches the parser; every handler leaves the sequence to the emulator. */
  private countErases(id: string, mirror: Mirror): void {
    const { terminal, eraseStats } = mirror
    const watch = (final: string, seen: (parameter: number, time: number) => void) => {
      terminal.parser.registerCsiHandler({ final }, ([parameter]) => {
        const time = mirror.lastOutputAt || this.now()
        seen(typeof parameter === 'number' ? parameter : 0, time)
        return false
      })
    }
    const unlessSeeding =
      (record: 'cursorUp' | 'cursorDown' | 'eraseInLine' | 'eraseInDisplay') =>
      (parameter: number, time: number) => {
        if (!mirror.seeding) eraseStats[record](parameter, time, terminal.cols, terminal.rows)
      }
    watch('A', unlessSeeding('cursorUp'))
    watch('B', unlessSeeding('cursorDown'))
    watch('K', unlessSeeding('eraseInLine'))
    watch('J', unlessSeeding('eraseInDisplay'))
    watch('J', parameter => {
      if (parameter === ERASE_SCROLLBACK_PARAM) this.onScrollbackErased(id)
    })
  }

  /** Runs `then` when all that was written so far is parsed, before anything later is; after that time regardless. */
  private afterParsing<Result>(
    mirror: Mirror,
    then: () => Result,
    timeoutMs = FLUSH_TIMEOUT_MS,
  ): Promise<Result> {
    return new Promise((resolve, reject) => {
      let finished = false
      const finish = () => {
        if (finished) return
        finished = true
        clearTimeout(timer)
        try {
          resolve(then())
        } catch (error) {
          // Thrown here, it would stop the emulator.
          reject(error)
        }
      }
      const timer = setTimeout(finish, timeoutMs)
      mirror.feed.afterParsing(finish)
    })
  }
}

/** Moves the cursor to the start of the row below all text. */
function cursorBelowContent(terminal: Terminal): string {
  let row = terminal.rows
  while (row > 0 && screenRowText(terminal, row - 1).trim() === '') row--
  return row === 0 ? '\x1b[0m\x1b[1;1H' : `\x1b[0m\x1b[${row};1H\r\n`
}

function isNewSize(terminal: Terminal, { cols, rows }: TerminalSize): boolean {
  return cols > 0 && rows > 0 && (cols !== terminal.cols || rows !== terminal.rows)
}

function written(terminal: Terminal, text: string): Promise<void> {
  return new Promise(resolve => terminal.write(text, resolve))
}

/** It names the clipboard, or none, and has the text in Base64. */
function copiedText(data: string): string | null {
  const [, encoded] = /^c?;([A-Za-z\d+/]+=*)$/.exec(data) ?? []
  return encoded === undefined ? null : Buffer.from(encoded, 'base64').toString()
}
