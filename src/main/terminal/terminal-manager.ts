import type { IPty } from 'node-pty'
import type { TerminalAttachResult, TerminalSize, TerminalSnapshot } from '../../shared/terminal'
import { cleanLine } from '../../shared/text/clean-line'
import {
  type ForegroundAgent,
  NO_TERMINAL,
  readForegroundAgent,
  readForegroundAgentKinds,
} from '../agent-programs/foreground-agent'
import { type FrontProgram, readFrontPrograms } from '../agent-programs/front-programs'
import { parentProcesses } from '../agent-programs/processes/process-tree'
import { isShell } from '../agent-programs/shells/is-shell'
import { resolveShell } from '../agent-programs/shells/shell-choice'
import { endPrograms } from './end-programs'
import { OutputBacklog } from './output/output-backlog'
import { OutputBatcher } from './output/output-batcher'
import { OutputHolds } from './output/output-holds'
import type { WindowOutput } from './output/window-output'
import { PtyInput } from './pty-input'
import { clampPtySize, PTY_DEFAULT_COLS, PTY_DEFAULT_ROWS } from './pty-size'
import { silentFolderNotice } from './shell-end'
import { isEntering, readsHiddenLine, shellProgram, spawnInTerminal } from './shell-pty'
import { TerminalEventBus } from './terminal-event-bus'

/** Sees what is typed before a terminal's program does. */
export interface InputTracker {
  /** True when it wrote to the terminal itself and the data goes no further. */
  processInput(id: string, data: string, write: (data: string) => void): boolean
  /** The terminal is gone. */
  cleanup(id: string): void
}

/** Keeps the terminals' history, for views that attach and over restarts. */
export interface TerminalHistoryProvider {
  /** Called before a shell is started. */
  prepare(id: string, cols: number, rows: number): Promise<void>
  /** Holds exactly the output that was announced before the call. */
  snapshot(id: string): Promise<TerminalSnapshot | null>
  clear(id: string): void
}

/** What a terminal runs in place of a shell. */
interface OwnProgram {
  file: string
  args: string[]
  cwd: string
  /** The machine that it brings the session from. */
  host: string
}

type RemoteSink = (text: string) => void

interface RemoteTerminalAttachment {
  snapshot: string | null
  cols: number
  rows: number
  detach: () => void
}

interface Terminal {
  pty: IPty
  input: PtyInput
  /** What a shell that follows this one starts with. */
  next: { cwd: string; size: TerminalSize; shell: string | undefined }
  size: TerminalSize
  backlog: OutputBacklog
  exited: boolean
  /** When Escape was last pressed alone, 0 for never. */
  escapedAt: number
  /** Nothing came after it. */
  isEscaped: boolean
  /** In place of a shell, its own program leads to one elsewhere. */
  isAway: boolean
  /** When a text was last written, 0 for never. */
  typedAt: number
  /** While people's keys are held back. */
  held: HeldKeys | null
}

interface HeldKeys {
  /** What people have typed since. */
  keys: string[]
  /** Whether a key goes through all the same. */
  isUrgent(data: string): boolean
}

/** What people type for a program that is still to come. */
export interface KeptKeys {
  /** In order. Whoever asked takes them out. */
  keys: string[]
  /** Types one, unless another shell has taken the place of the one that they were meant for. */
  type(data: string): void
  /** From now on, keys reach the terminal. Those that are left are lost. */
  end(): void
}

/**
 * Runs each session's login shell in a pseudo-terminal and brings its output to every view, in one order and without
 * gaps or repeats. A terminal stays after its program has ended, so that it can still be read and a new shell can go on
 * in it, until it is killed.
 */
export class TerminalManager {
  readonly events = new TerminalEventBus()
  /** Called with every chunk of output as it came. Must not throw. */
  onOutput: (id: string, data: string) => void = () => {}
  /** Whether restored input may be typed; without it, it may. */
  beforeRestoredInput: ((id: string) => boolean) | null = null
  /** Called once for each shell that a view has started, before that view hears of it. Must not throw. */
  onFirstView: (id: string) => void = () => {}
  /** Called when the person wants to say where the folder of an ended shell is now. */
  onLostFolder: (id: string) => void = () => {}
  /** Asked before each start; null for a shell. Throws when the program can't be started: no shell may take its place. */
  ownProgram: (id: string) => OwnProgram | null = () => null

  private readonly terminals = new Map<string, Terminal>()
  private readonly spawning = new Map<string, Promise<void>>()
  /** What views will be answered that are still on their way. */
  private readonly ahead = new Map<string, Promise<TerminalAttachResult>>()
  /** Terminals that were killed, until their programs have ended. */
  private readonly ending = new Set<Promise<void>>()
  private readonly remoteSinks = new Map<string, Set<RemoteSink>>()
  private history: TerminalHistoryProvider | null = null

  private readonly holds = new OutputHolds(
    id => this.events.emit('attachTimedOut', id),
    (id, texts) => this.toViews(id, texts),
  )
  private readonly batches = new OutputBatcher((...batch) => this.deliver(...batch))

  constructor(
    private readonly windows: WindowOutput,
    private readonly tracker: InputTracker | null = null,
  ) {}

  setHistoryProvider(provider: TerminalHistoryProvider): void {
    this.history = provider
  }

  // Views

  /**
   * Starts a terminal's shell for a view that is still on its way. It gets all that the shell prints meanwhile, so that it
   * can also answer what the shell asks of its terminal.
   */
  attachAhead(
    id: string,
    cwd: string,
    { cols, rows }: TerminalSize,
    shell?: string,
    patience = LONGEST_WAY_MS,
  ): void {
    if (this.terminals.has(id) || this.spawning.has(id)) return
    const answer = this.attach(id, cwd, cols, rows, shell, patience)
    this.ahead.set(id, answer)
    // The view tries again, and hears why it failed.
    answer.catch(() => {})
  }

  /**
   * Attaches a window view and starts the terminal's shell when there is none. The view draws the snapshot, listens,
   * and confirms with the token; until then the terminal's output is held back from everybody.
   */
  async attachView(
    id: string,
    cwd: string,
    cols: number,
    rows: number,
    shell?: string,
  ): Promise<TerminalAttachResult> {
    const ahead = this.ahead.get(id)
    this.ahead.delete(id)
    const aheadOfView = await ahead?.catch(() => null)
    // Otherwise it is too late for what was held back, or there is no shell yet.
    const isInTime = aheadOfView && this.holds.isOpen(id, aheadOfView.attachToken)
    const answer = isInTime ? aheadOfView : await this.attach(id, cwd, cols, rows, shell)
    if (answer.existed && !ahead) return answer
    this.onFirstView(id)
    return { ...answer, existed: false }
  }

  /**
   * Attaches a view outside the windows to a running terminal. The sink may get output before this answers, which
   * comes after the snapshot. Null without a terminal.
   */
  async attachRemote(id: string, sink: RemoteSink): Promise<RemoteTerminalAttachment | null> {
    while (this.terminals.has(id) && this.holds.isHeld(id)) await this.holds.nextRelease(id)
    if (!this.terminals.has(id)) return null
    this.batches.flush(id)
    const token = this.holds.hold(id)
    const sinks = this.remoteSinks.get(id) ?? new Set()
    this.remoteSinks.set(id, sinks.add(sink))
    const snapshot = await this.snapshot(id, `snapshot(${id}) for a remote view`)
    const size = snapshot ?? this.getSize(id) ?? { cols: PTY_DEFAULT_COLS, rows: PTY_DEFAULT_ROWS }
    this.holds.release(id, token)
    return {
      snapshot: snapshot?.data ?? null,
      cols: size.cols,
      rows: size.rows,
      detach: () => {
        sinks.delete(sink)
        if (sinks.size === 0 && this.remoteSinks.get(id) === sinks) this.remoteSinks.delete(id)
      },
    }
  }

  /** Holds a terminal's output back until the token is released, 3 s at the longest. */
  holdOutput(id: string): number {
    return this.holds.hold(id)
  }

  releaseHold(id: string, token: number): void {
    this.holds.release(id, token)
  }

  /**
   * For listeners of the `output` event that take time over it: counts text that they have yet to deal with, and
   * answers the function to call when they have. The program is held back while too much waits.
   */
  awaitReader(id: string, length: number): () => void {
    const backlog = this.terminals.get(id)?.backlog
    backlog?.add(length)
    return () => backlog?.remove(length)
  }

  /** Tells all listeners at once what was printed so far, for whoever acts on what is shown. */
  deliverOutput(id: string): void {
    this.batches.flush(id)
  }

  // Input

  /** What comes from a view: it waits while keys are held back. False when no program is there to read it. */
  writeFromView(id: string, data: string): boolean {
    const terminal = this.terminals.get(id)
    if (!terminal?.held || terminal.exited || TERMINAL_REPORT.test(data)) return this.writeInput(id, data)
    // No command is being typed, and it may be a secret: nobody else needs to see it.
    if (terminal.held.isUrgent(data)) return this.writeToTerminal(id, data)
    terminal.held.keys.push(data)
    return true
  }

  /**
   * Keeps what people type from getting between a text and its Enter, until the function is called that this answers, or
   * for a few seconds.
   */
  holdKeys(id: string): () => void {
    const terminal = this.terminals.get(id)
    if (!terminal || terminal.held) return () => {}
    const held: HeldKeys = { keys: [], isUrgent: () => false }
    terminal.held = held
    const release = () => {
      clearTimeout(timer)
      if (terminal.held !== held) return
      terminal.held = null
      if (this.terminals.get(id) === terminal) for (const data of held.keys) this.writeInput(id, data)
    }
    const timer = setTimeout(release, LONGEST_HOLD_MS)
    return release
  }

  /** Keeps what people type until whoever asked has given it on and ended this. What is urgent goes through at once. */
  keepKeys(id: string, isUrgent: (data: string) => boolean): KeptKeys {
    const terminal = this.terminals.get(id)
    const held: HeldKeys = { keys: [], isUrgent }
    if (terminal) terminal.held = held
    const end = () => {
      if (terminal?.held === held) terminal.held = null
    }
    const type = (data: string) => {
      if (this.terminals.get(id) === terminal) this.writeInput(id, data)
    }
    return { keys: held.keys, type, end }
  }

  /** Input as a person types it. False when no program is there to read it. */
  writeInput(id: string, data: string): boolean {
    const terminal = this.terminals.get(id)
    if (!terminal || terminal.exited) return false
    this.events.emit('typed', id, data, false)
    const write = (text: string) => writeTo(terminal, text)
    if (!this.tracker?.processInput(id, data, write)) write(data)
    return true
  }

  /** Writes past the tracker of typed input. False when no program is there to read it. */
  writeToTerminal(id: string, data: string, isResume = false): boolean {
    const terminal = this.terminals.get(id)
    if (!terminal || terminal.exited) return false
    this.events.emit('typed', id, data, isResume)
    try {
      writeTo(terminal, data)
      return true
    } catch (error) {
      console.error(`[TerminalManager] writeToTerminal(${id}) failed:`, error)
      return false
    }
  }

  /** Types what a restored session goes on with, unless the gate refuses. Answers whether it did. */
  writeRestoredInput(id: string, data: string): boolean {
    try {
      return this.beforeRestoredInput?.(id) !== false && this.writeToTerminal(id, data, true)
    } finally {
      this.events.emit('restoreInputFinished', id)
    }
  }

  // Life

  createTerminal(
    id: string,
    cwd: string,
    cols = PTY_DEFAULT_COLS,
    rows = PTY_DEFAULT_ROWS,
    shell?: string,
  ): void {
    if (this.terminals.has(id)) {
      console.log(`Terminal ${id} already exists, skipping creation`)
      return
    }
    const size = { cols, rows }
    const next = { cwd, size, shell }
    const own = this.ownProgram(id)
    const program = own ?? shellProgram(this.resolveShell(shell), cwd)
    console.log(`Creating terminal with ${own ? own.host : `shell: ${program.file}`}`)
    const pty = spawnInTerminal(id, program, size)
    const terminal = {
      pty,
      input: new PtyInput(pty),
      next,
      size,
      backlog: new OutputBacklog(pty),
      exited: false,
      escapedAt: 0,
      isEscaped: false,
      isAway: own !== null,
      typedAt: 0,
      held: null,
    }
    pty.onData(chunk => this.receive(id, terminal, chunk))
    pty.onExit(({ exitCode, signal }) => {
      terminal.exited = true
      if (this.terminals.get(id) !== terminal) return
      this.batches.flush(id)
      this.events.emit('exited', id, {
        by: 'program',
        exitCode,
        ...(signal ? { signal } : {}),
        ...(own ? { host: own.host } : { folder: next.cwd }),
      })
    })
    this.terminals.set(id, terminal)
    this.events.emit('created', id, cols, rows)
    setTimeout(() => {
      if (!terminal.exited && isEntering(pty)) this.receive(id, terminal, silentFolderNotice(program.cwd))
    }, SILENT_FOLDER_MS).unref()
  }

  /** Starts a new shell below what an ended one left on the screen. False when there is none that has ended. */
  restartShell(id: string): boolean {
    const ended = this.terminals.get(id)
    if (!ended?.exited) return false
    const { cwd, size, shell } = ended.next
    this.terminals.delete(id)
    this.tracker?.cleanup(id)
    try {
      this.createTerminal(id, cwd, size.cols, size.rows, shell)
      this.events.emit('restarted', id)
    } catch (error) {
      this.terminals.set(id, ended)
      this.print(id, `Could not start: ${(error as Error).message} · Press Enter to try again\r\n`)
    }
    return true
  }

  /** From now on, the terminal's shells start in this folder; one that has ended does so at once. */
  moveTo(id: string, cwd: string): void {
    const terminal = this.terminals.get(id)
    if (terminal) terminal.next.cwd = cwd
    this.restartShell(id)
  }

  /** Adds a line of ours to what an ended program printed. */
  print(id: string, text: string): void {
    const terminal = this.terminals.get(id)
    if (terminal?.exited) this.receive(id, terminal, text)
  }

  /** Shows a line of ours over the first row of what a program has drawn, until it draws there again. */
  printOnTop(id: string, text: string): void {
    const terminal = this.terminals.get(id)
    if (!terminal || terminal.exited) return
    const line = cleanLine(text, terminal.size.cols - '──  ──'.length)
    this.receive(id, terminal, `\x1b7\x1b[H\x1b[0;2m\x1b[2K── ${line} ──\x1b8`)
  }

  resolveShell(requested?: string | null): string {
    return resolveShell(requested)
  }

  resizeTerminal(id: string, requestedCols: number, requestedRows: number): void {
    const terminal = this.terminals.get(id)
    if (!terminal) return
    const size = clampPtySize(requestedCols, requestedRows)
    terminal.next.size = size
    if (terminal.exited) return
    try {
      terminal.pty.resize(size.cols, size.rows)
    } catch (error) {
      // The program may end at any moment; its end is reported by itself.
      if (!/EBADF|ESRCH/.test(String(error))) console.warn(`[terminal-resize] ${id}: ${error}`)
      return
    }
    terminal.size = size
    this.events.emit('resized', id, size.cols, size.rows)
  }

  clearTerminal(id: string): void {
    // What was printed before goes to the views first, as it did to the history, and is cleared in both.
    this.batches.flush(id)
    this.history?.clear(id)
    this.events.emit('cleared', id)
    this.windows.terminalClear(id)
  }

  killTerminal(id: string): void {
    // A shell that is about to start would outlive its session.
    this.spawning.delete(id)
    this.ahead.delete(id)
    const terminal = this.terminals.get(id)
    if (!terminal) return
    this.terminals.delete(id)
    void this.end([terminal])
    this.batches.drop(id)
    this.holds.drop(id)
    this.tracker?.cleanup(id)
    this.events.emit('exited', id, { by: 'app' })
  }

  /** For the end of the application: no events. Settles when all programs have ended, those of closed sessions too. */
  async killAll(): Promise<void> {
    this.spawning.clear()
    this.ahead.clear()
    const terminals = [...this.terminals.values()]
    for (const id of this.terminals.keys()) console.log(`Killed terminal: ${id}`)
    this.terminals.clear()
    this.batches.dropAll()
    this.holds.dropAll()
    void this.end(terminals)
    await Promise.all(this.ending)
  }

  // Questions

  /** Also true after the terminal's program has ended. */
  hasTerminal(id: string): boolean {
    return this.terminals.has(id)
  }

  listTerminalIds(): string[] {
    return [...this.terminals.keys()]
  }

  getTerminalCount(): number {
    return this.terminals.size
  }

  getSize(id: string): TerminalSize | null {
    const terminal = this.terminals.get(id)
    return terminal ? { ...terminal.size } : null
  }

  /** When Escape was last pressed alone, by whomever; 0 for never. Programs take the next key together with it. */
  escapedAt(id: string): number {
    return this.terminals.get(id)?.escapedAt ?? 0
  }

  /** For whoever types a text and knows that no agent reads it: a shell may, in tmux or on another machine. */
  endEscape(id: string, takesPaste: boolean): void {
    const terminal = this.terminals.get(id)
    if (terminal && !terminal.exited) endEscape(terminal, takesPaste)
  }

  /** When a text was last typed, by whomever; 0 for never. */
  typedAt(id: string): number {
    return this.terminals.get(id)?.typedAt ?? 0
  }

  /** Whether its program asks for something that nobody may see. */
  async asksSecret(id: string): Promise<boolean> {
    const terminal = this.terminals.get(id)
    return terminal !== undefined && !terminal.exited && (await readsHiddenLine(terminal.pty))
  }

  /** The process of the terminal's shell, while that runs: afterwards its number may be another one's. */
  shellPid(id: string): number | null {
    const terminal = this.terminals.get(id)
    return terminal && !terminal.exited ? terminal.pty.pid : null
  }

  /** Shell process to terminal, for all shells that run. */
  listPtyPids(): Map<number, string> {
    const running = [...this.terminals].filter(([, { exited }]) => !exited)
    return new Map(running.map(([id, { pty }]) => [pty.pid, id]))
  }

  async hasChildProcess(id: string): Promise<boolean> {
    const pid = this.shellPid(id)
    return pid !== null && (await parentProcesses()).has(pid)
  }

  async getRunningProcessCount(): Promise<number> {
    const parents = await parentProcesses()
    return [...this.listPtyPids().keys()].filter(pid => parents.has(pid)).length
  }

  /** The agents in front, by terminal; null when that cannot be told. */
  foregroundAgentKinds(): Promise<Map<string, 'claude' | 'codex'> | null> {
    return readForegroundAgentKinds(this.listPtyPids())
  }

  /** Who gets the terminal's keys; null without a shell, or when that cannot be told. */
  async frontProgram(id: string): Promise<FrontProgram | null> {
    const pid = this.shellPid(id)
    return (pid !== null && (await readFrontPrograms(new Map([[pid, id]])))?.get(id)) || null
  }

  async foregroundAgent(id: string): Promise<ForegroundAgent> {
    const pid = this.shellPid(id)
    return pid === null ? NO_TERMINAL : readForegroundAgent(pid)
  }

  private async end(terminals: Terminal[]): Promise<void> {
    for (const { backlog } of terminals) backlog.end()
    // The number of a process that has ended may be another's by now.
    const running = () => terminals.filter(({ exited }) => !exited).map(({ pty }) => pty)
    const shells = running().map(({ pid }) => pid)
    const ended = endPrograms(shells, () => {
      for (const pty of running()) pty.kill()
    })
    this.ending.add(ended)
    await ended
    this.ending.delete(ended)
  }

  private async attach(
    id: string,
    cwd: string,
    cols: number,
    rows: number,
    shell?: string,
    patience?: number,
  ): Promise<TerminalAttachResult> {
    const existed = this.terminals.has(id) || this.spawning.has(id)
    if (!existed) this.spawning.set(id, this.startShell(id, cwd, cols, rows, shell))
    await this.spawning.get(id)
    // The session's folder may have been moved since the shell began.
    const terminal = this.terminals.get(id)
    if (terminal) terminal.next.cwd = cwd

    while (this.holds.isHeld(id)) await this.holds.nextRelease(id)
    // No wait from here to the call of the snapshot: what was delivered so far is in it, what comes is held back.
    this.batches.flush(id)
    const attachToken = this.holds.hold(id, patience)
    const snapshot = await this.snapshot(id, `snapshot(${id})`)
    this.events.emit('attached', id, existed)
    return {
      existed,
      snapshot: snapshot?.data ?? null,
      snapshotSize: snapshot && { cols: snapshot.cols, rows: snapshot.rows },
      attachToken,
    }
  }

  private async startShell(
    id: string,
    cwd: string,
    cols: number,
    rows: number,
    shell?: string,
  ): Promise<void> {
    try {
      try {
        await this.history?.prepare(id, cols, rows)
      } catch (error) {
        console.error(`[TerminalManager] history prepare(${id}) failed:`, error)
      }
      if (this.spawning.has(id)) this.createTerminal(id, cwd, cols, rows, shell)
    } finally {
      this.spawning.delete(id)
    }
  }

  private receive(id: string, terminal: Terminal, chunk: string): void {
    // A killed terminal may have a word left; the id can belong to a new shell by then.
    if (this.terminals.get(id) !== terminal) return
    terminal.backlog.add(chunk.length)
    this.onOutput(id, chunk)
    this.batches.enqueue(id, chunk)
  }

  private deliver(id: string, texts: string[], printed: number): void {
    const terminal = this.terminals.get(id)
    if (!terminal) return
    for (const text of texts) this.events.emit('output', id, text)
    terminal.backlog.remove(printed - lengthOf(texts))
    this.holds.pass(id, texts)
  }

  private toViews(id: string, texts: string[]): void {
    const backlog = this.terminals.get(id)?.backlog
    const length = lengthOf(texts)
    this.windows.terminalData(id, texts, () => backlog?.remove(length))
    for (const sink of this.remoteSinks.get(id) ?? []) {
      try {
        sink(texts.join(''))
      } catch (error) {
        console.error(`[TerminalManager] remote view of ${id} failed:`, error)
      }
    }
  }

  private async snapshot(id: string, what: string): Promise<TerminalSnapshot | null> {
    try {
      return (await this.history?.snapshot(id)) ?? null
    } catch (error) {
      console.error(`[TerminalManager] ${what} failed:`, error)
      return null
    }
  }
}

/** From the start of a shell to a view that it was started for. */
const LONGEST_WAY_MS = 10_000

/** A shell that takes longer to enter its folder waits for the disk. */
const SILENT_FOLDER_MS = 3000

/** Nobody should wait longer for their own keys. */
const LONGEST_HOLD_MS = 5000

/** What a terminal answers by itself: a program may wait for it. */
export const TERMINAL_REPORT = /^\x1b(?:\[(?:[IO]|[?>]?[\d;]*(?:[Rcn]|\$y))$|[\]P])/

const INTERRUPT = '\x03'

/** What a program may leave without an answer. A paste begins likewise. */
const KEY_OR_REPORT = /^\x1b(?!\[200~)/

/** A key of shells that changes nothing in sight. */
const SET_MARK = '\0'

/** The same in bash, whose vi mode goes back to typing with it. It would take a paste for commands of its own otherwise. */
const APPEND = 'a'

const lengthOf = (texts: string[]) => texts.reduce((sum, text) => sum + text.length, 0)

/**
 * However late it comes, shells take the next key together with an Escape. Of a paste, that is how it begins, and each of its
 * lines would then run as a command. So another key comes first.
 */
function endEscape(terminal: Terminal, takesPaste: boolean): void {
  const isBash = takesPaste && /(^|\/|-)bash$/.test(terminal.pty.process)
  if (terminal.isEscaped) terminal.input.write(isBash ? APPEND : SET_MARK)
  terminal.isEscaped = false
}

function writeTo(terminal: Terminal, data: string): void {
  const isText = !KEY_OR_REPORT.test(data)
  const mayBePaste = isText && data.length > 1
  // On macOS there is no name once the first program of a pipeline has ended.
  if (terminal.isEscaped && mayBePaste && !terminal.isAway && isShell(terminal.pty.process ?? ''))
    endEscape(terminal, data.startsWith('\x1b[200~'))
  terminal.isEscaped = data === '\x1b'
  if (terminal.isEscaped) terminal.escapedAt = Date.now()
  if (isText) terminal.typedAt = Date.now()
  // A file may hold thousands of questions to the terminal, and the shell takes half a minute over the answers.
  if (data === INTERRUPT) terminal.input.drop(text => TERMINAL_REPORT.test(text))
  terminal.input.write(data)
}
