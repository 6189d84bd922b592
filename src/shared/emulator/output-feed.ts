import type { Emulator } from './emulator'
import { emulatorInternals } from './internals'

interface FedEmulator extends Emulator {
  readonly options: { scrollback?: number }
  write(text: string, parsed: () => void): void
}

/** An emulator parses one write without a break, so a long text is given to it in pieces of this length. */
const WRITE_LENGTH = 32 * 1024

/**
 * Gives an emulator its program's output. What arrives while the emulator is busy waits here, and when that is so
 * much that its beginning would have left the history before anybody could see it, the emulator is spared that part.
 * It ends up in the same state, and a flood of lines takes a fraction of the time.
 */
export class OutputFeed {
  private waiting = ''
  private callbacks: (() => void)[] = []
  private writing = 0

  constructor(private readonly emulator: FedEmulator) {}

  /** Calls `parsed` once the emulator is past this text. */
  write(text: string, parsed: () => void): void {
    this.waiting += text
    this.callbacks.push(parsed)
    if (this.writing === 0) this.pass(leaveOutUnseen(this.waiting, this.emulator))
  }

  /** Calls back when the emulator is past everything so far, and before it gets to anything later. */
  afterParsing(then: () => void): void {
    this.callbacks.push(then)
    // What the emulator is still parsing may change what follows, so nothing is left out here.
    this.pass(this.waiting)
  }

  private pass(text: string): void {
    const callbacks = this.callbacks
    this.waiting = ''
    this.callbacks = []
    let start = 0
    for (; text.length - start > WRITE_LENGTH; start += WRITE_LENGTH) {
      this.give(text.slice(start, start + WRITE_LENGTH), [])
    }
    this.give(text.slice(start), callbacks)
  }

  private give(text: string, callbacks: (() => void)[]): void {
    this.writing++
    this.emulator.write(text, () => {
      this.writing--
      for (const callback of callbacks) callback()
      if (this.writing === 0 && this.callbacks.length > 0)
        this.pass(leaveOutUnseen(this.waiting, this.emulator))
    })
  }
}

/**
 * The text without whole lines that are pushed out of screen and history by the lines behind them. Of what stands in
 * them, only the colours last. A control character that could change more ends the search. The emulator must have
 * parsed everything before this text.
 */
export function leaveOutUnseen(text: string, emulator: FedEmulator): string {
  const linesKept = (emulator.options.scrollback ?? 0) + 2 * emulator.rows
  if (text.length < 2 * linesKept || !scrollsIntoHistory(emulator)) return text
  const end = startOfLastLines(text, linesKept)
  const { start, colours } = harmlessLinesBefore(text, end)
  return start < end ? text.slice(0, start) + colours + text.slice(end) : text
}

/** On the normal screen, with nothing above or below that stays in place. */
function scrollsIntoHistory(emulator: FedEmulator): boolean {
  const internals = emulatorInternals(emulator)
  if (!internals || emulator.buffer.active.type !== 'normal') return false
  const { scrollTop, scrollBottom } = internals.buffer
  return scrollTop === 0 && scrollBottom === emulator.rows - 1
}

/** Where the last so many lines begin; 0 when there are fewer, or a line that does not end in CR LF. */
function startOfLastLines(text: string, lines: number): number {
  let end = text.length
  for (let count = 0; count <= lines; count++) {
    end = text.lastIndexOf('\n', end - 1)
    if (end <= 0) return 0
  }
  return text.charAt(end - 1) === '\r' ? end + 1 : 0
}

/** Where the whole lines before `end` begin that change nothing but themselves and the colours of what follows. */
function harmlessLinesBefore(text: string, end: number): { start: number; colours: string } {
  let start = 0
  let colours: string[] = []
  CONTROL.lastIndex = 0
  for (let match = CONTROL.exec(text); match && match.index < end; match = CONTROL.exec(text)) {
    const [sequence, final] = match
    if (final === undefined) {
      start = match.index + sequence.length
      colours = []
    } else if (final === 'm') {
      // A reset makes all before it pointless.
      if (RESET.test(sequence)) colours = []
      colours.push(sequence)
    }
  }
  const lineEnd = text.indexOf('\r\n', start)
  return { start: lineEnd < 0 ? end : lineEnd + 2, colours: colours.join('') }
}

/** Colours and erasing in a line, as whole sequences with their last letter, or any other control character. */
const CONTROL = /\x1b\[[\d;:]*([mK])|[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g
const RESET = /^\x1b\[0?m$/
