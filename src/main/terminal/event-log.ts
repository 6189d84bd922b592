/*
 * Turns the events of terminals into short, readable histories. Bus events and direct calls end up
 * in one bounded list per terminal, while those of the app go to a list of their own. Repeats
 * within a short time are folded into the last entry, and a series of resizes becomes a single
 * entry that tells its start and its present end. Each recorded event moves its terminal to the
 * end of the map, whose order decides which one is dropped when there are too many.
 */
import type { TerminalLogEvent } from '../../shared/feedback/terminal-context'
import type { ResizeNotice } from './mirror/terminal-mirror'
import type { TerminalEventBus, TerminalExit } from './terminal-event-bus'

const EVENTS_PER_TERMINAL = 30
const APP_EVENTS = 20
const MAX_TRACKED_TERMINALS = 200
/**
 * Measured from the latest occurrence, not the first, and the limit itself still counts as within.
 */
const COALESCE_WINDOW_MS = 5000
const RESIZE_ARROW = '→'

type ResizeDelta = ResizeNotice['delta']

/** Where a run of resizes, such as a window drag, began. */
interface ResizeRun {
  fromSize: string
  delta?: ResizeDelta
  eraseStats?: string
}

interface LoggedEvent {
  kind: string
  /**
   * The time of the latest repeat, in milliseconds; a merged event no longer tells when it began.
   */
  at: number
  detail?: string
  count: number
  resizeRun?: ResizeRun
}

interface TrackedTerminal {
  events: LoggedEvent[]
  /**
   * Unset until a size is heard of, and again after an exit, so that a later resize isn't
   * described as coming from an ended program's size.
   */
  size?: string
}

interface TerminalEventLogOptions {
  /** The mirror's notices say more than the host's events: with them, the log leaves the latter out. */
  resizeSource?: 'host' | 'mirror'
}

/** Remembers, in memory and within bounds, what happened to each terminal lately. */
export class TerminalEventLog {
  /** The least recently active terminal first. */
  private readonly tracked = new Map<string, TrackedTerminal>()
  private readonly app: LoggedEvent[] = []

  constructor(
    terminals?: { events: TerminalEventBus },
    private readonly now: () => number = Date.now,
    { resizeSource = 'host' }: TerminalEventLogOptions = {},
  ) {
    terminals?.events
      .on('created', (id, cols, rows) => {
        this.record(id, 'started')
        this.touch(id).size = sizeText(cols, rows)
      })
      .on('attached', (id, existed) => {
        if (existed) this.record(id, 'reattached')
      })
      .on('attachTimedOut', id => this.record(id, 'attach-timeout'))
      .on('cleared', id => this.record(id, 'cleared'))
      .on('exited', (id, exit) => {
        this.record(id, exit.by === 'app' ? 'closed' : 'exited', exitDetail(exit))
        this.touch(id).size = undefined
      })
    // With the mirror as source, the host's resizes must stay out: they carry no delta, and the
    // first to record a size makes the other's notice look like no change.
    if (resizeSource === 'host') {
      terminals?.events.on('resized', (id, cols, rows) => this.recordResize(id, cols, rows))
    }
  }

  record(id: string, kind: string, detail?: string): void {
    this.add(this.touch(id).events, EVENTS_PER_TERMINAL, { kind, at: this.now(), detail, count: 1 })
  }

  recordApp(kind: string, detail?: string): void {
    this.add(this.app, APP_EVENTS, { kind, at: this.now(), detail, count: 1 })
  }

  /** `eraseStats` is the mirror's line about the time before the resize. */
  recordResize(id: string, cols: number, rows: number, delta?: ResizeDelta, eraseStats?: string): void {
    const size = sizeText(cols, rows)
    // Checked before touch, so a resize to the same size neither counts as activity nor begins to
    // track a terminal.
    if (this.tracked.get(id)?.size === size) return

    const terminal = this.touch(id)
    const fromSize = terminal.size
    terminal.size = size
    // Only the very last event can be continued. If anything else happened in between, a new run
    // starts from the size reached by then.
    const last = terminal.events.at(-1)
    if (last?.resizeRun && this.now() - last.at <= COALESCE_WINDOW_MS) {
      last.detail = formatRun(last.resizeRun, size, delta)
      last.at = this.now()
      last.count++
      return
    }
    // Without a known earlier size there is no start to tell from, so the event gets no run and
    // the next resize becomes an entry of its own.
    this.add(terminal.events, EVENTS_PER_TERMINAL, {
      kind: 'resized',
      at: this.now(),
      detail: formatResizeDetail(fromSize, size, delta, eraseStats),
      count: 1,
      resizeRun: fromSize === undefined ? undefined : { fromSize, delta, eraseStats },
    })
  }

  /** The terminal's events, oldest first. */
  events(id: string): TerminalLogEvent[] {
    return (this.tracked.get(id)?.events ?? []).map(toLogEvent)
  }

  appEvents(): TerminalLogEvent[] {
    return this.app.map(toLogEvent)
  }

  forget(id: string): void {
    this.tracked.delete(id)
  }

  /** The terminal's record, which is now the most recently active one. */
  private touch(id: string): TrackedTerminal {
    const terminal = this.tracked.get(id) ?? { events: [] }
    // Setting an existing key would leave it at its old place in the map, so it is taken out first
    // to land at the end.
    this.tracked.delete(id)
    this.tracked.set(id, terminal)
    if (this.tracked.size > MAX_TRACKED_TERMINALS) {
      // A map yields its keys in the order of insertion, so the first is the least recently
      // active. The terminal just touched is last and can't be the one dropped.
      const [leastRecent] = this.tracked.keys()
      this.tracked.delete(leastRecent!)
    }
    return terminal
  }

  private add(events: LoggedEvent[], limit: number, event: LoggedEvent): void {
    const last = events.at(-1)
    if (last && isRepeat(last, event)) {
      last.at = event.at
      last.count++
      return
    }
    events.push(event)
    if (events.length > limit) events.shift()
  }
}

/** A steady repeat stays one event for as long as it doesn't pause. */
function isRepeat(last: LoggedEvent, event: LoggedEvent): boolean {
  // Resizes are merged by recordResize, which also rewrites the detail; merging them here would
  // only raise the count.
  if (last.resizeRun || event.resizeRun) return false
  if (last.kind !== event.kind || last.detail !== event.detail) return false
  return event.at - last.at <= COALESCE_WINDOW_MS
}

function exitDetail(exit: TerminalExit): string | undefined {
  if (exit.by === 'app') return undefined
  return exit.signal ? `signal ${exit.signal}` : `exit code ${exit.exitCode}`
}

function sizeText(cols: number, rows: number): string {
  return `${cols}x${rows}`
}

/** From the run's start to where it has come now. */
function formatRun(run: ResizeRun, size: string, delta?: ResizeDelta): string {
  const { fromSize, delta: first, eraseStats } = run
  // The latest delta gives the end and the first one the start: 100→110 followed by 115→130 reads
  // as 100→130. If either is missing, the latest is used as it is, and without one the lengths are
  // left out.
  const sinceStart =
    delta && first ? { ...delta, lenBefore: first.lenBefore, baseYBefore: first.baseYBefore } : delta
  return formatResizeDetail(fromSize, size, sinceStart, eraseStats)
}

function formatResizeDetail(
  fromSize: string | undefined,
  size: string,
  delta?: ResizeDelta,
  eraseStats?: string,
): string {
  let detail = fromSize === undefined ? size : `${fromSize}${RESIZE_ARROW}${size}`
  if (delta) {
    detail += ` len ${delta.lenBefore}${RESIZE_ARROW}${delta.lenAfter}`
    detail += ` baseY ${delta.baseYBefore}${RESIZE_ARROW}${delta.baseYAfter}`
  }
  return eraseStats ? `${detail} · ${eraseStats}` : detail
}

/**
 * Detail and count appear only when they say something, so an event that happened once has no
 * count.
 */
function toLogEvent({ kind, at, detail, count }: LoggedEvent): TerminalLogEvent {
  return {
    kind,
    at: new Date(at).toISOString(),
    ...(detail !== undefined && { detail }),
    ...(count > 1 && { count }),
  }
}
