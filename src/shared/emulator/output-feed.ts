import type { Emulator } from './emulator'
import { WaitingOutput } from './waiting-output'

/** Both the page and Node.js have them; the types of this folder know neither. */
declare const setTimeout: (task: () => void, ms: number) => unknown
declare const clearTimeout: (timer: unknown) => void

interface FedEmulator extends Emulator {
  readonly options: { scrollback?: number }
  write(text: string, parsed: () => void): void
}

/** A program that printed this much without a pause floods the emulator; in characters. */
const FLOOD_LENGTH = 64 * 1024

/**
 * During a flood of lines, the emulator rests so long after each part, unless the program pauses before. It draws fewer
 * pictures of what rushes by, and is spared more of it.
 */
const REST_MS = 60
const PAUSE_MS = 12
/** More than this does not wait for the end of a rest; in characters. */
const LONGEST_WAITING = 4 * 1024 * 1024

/**
 * Gives an emulator its program's output. What arrives while the emulator is busy waits, and when that is so much that
 * its beginning would have left the history before anybody could see it, the emulator is spared that part. It ends up
 * in the same state, and a flood of lines takes a fraction of the time.
 */
export class OutputFeed {
  private readonly waiting = new WaitingOutput()
  private callbacks: (() => void)[] = []
  private writing = 0
  /** What was passed on since the emulator last had nothing to do for a while. */
  private lengthInARow = 0
  /** Since when the emulator has nothing to do; 0 while it has. */
  private idleSince = 0
  /** When the emulator goes on at the latest; 0 when it is not resting. */
  private restUntil = 0
  private timer: unknown

  constructor(private readonly emulator: FedEmulator) {}

  /** There is output that the emulator has yet to parse. */
  get isBehind(): boolean {
    return this.writing > 0 || this.waiting.length > 0
  }

  /** Calls `taken` when there is room for more: the emulator is past this text, or rests. */
  write(text: string, taken: () => void): void {
    this.waiting.add(text)
    if (this.restUntil > 0 && this.waiting.length < LONGEST_WAITING) {
      this.rest()
      taken()
      return
    }
    this.callbacks.push(taken)
    if (this.writing === 0) this.goOn()
  }

  /** Calls back when the emulator is past everything so far, and before it gets to anything later. */
  afterParsing(then: () => void): void {
    this.endRest()
    this.callbacks.push(then)
    // What the emulator is still parsing may change what follows, so nothing is left out here.
    this.pass(this.waiting.take())
  }

  private goOn(): void {
    this.endRest()
    const hasPaused = this.idleSince > 0 && Date.now() - this.idleSince > PAUSE_MS
    if (hasPaused || this.waiting.length === 0) this.lengthInARow = 0
    this.lengthInARow += this.waiting.length
    this.idleSince = 0
    const isFlood = this.lengthInARow > FLOOD_LENGTH && this.waiting.endsInLines
    const { options, rows } = this.emulator
    this.pass(this.waiting.takeSeen(options.scrollback ?? 0, rows), isFlood)
  }

  private pass(texts: string[], isFlood = false): void {
    const callbacks = this.callbacks
    this.callbacks = []
    for (const text of texts) this.give(text, () => {})
    this.give('', () => {
      for (const callback of callbacks) callback()
      if (this.writing > 0) return
      if (isFlood) this.beginRest()
      else if (this.callbacks.length > 0) this.goOn()
      else this.idleSince = Date.now()
    })
  }

  private give(text: string, parsed: () => void): void {
    this.writing++
    this.emulator.write(text, () => {
      this.writing--
      parsed()
    })
  }

  private beginRest(): void {
    this.restUntil = Date.now() + REST_MS
    this.rest()
    for (const taken of this.callbacks.splice(0)) taken()
  }

  private rest(): void {
    clearTimeout(this.timer)
    const left = Math.max(0, this.restUntil - Date.now())
    this.timer = setTimeout(() => this.goOn(), Math.min(left, PAUSE_MS))
  }

  private endRest(): void {
    clearTimeout(this.timer)
    this.restUntil = 0
  }
}
