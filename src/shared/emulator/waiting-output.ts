import type { Emulator } from './emulator'
import { emulatorInternals } from './internals'

export interface ScrollingEmulator extends Emulator {
  readonly options: { scrollback?: number }
}

/** A place in the pieces: before the character at `offset`. */
interface Position {
  piece: number
  offset: number
}

/**
 * Output that waits until an emulator has time for it. Kept in the pieces it came in: to join them costs more than
 * to look through them.
 */
export class WaitingOutput {
  length = 0
  private pieces: string[] = []
  /** The beginning of a control sequence whose end has not come yet. */
  private unfinished = ''

  add(text: string): void {
    this.length += text.length
    const whole = this.unfinished + text
    const end = UNFINISHED_SEQUENCE.exec(whole.slice(-LONGEST_SEQUENCE))
    this.unfinished = end?.[0] ?? ''
    this.pieces.push(this.unfinished ? whole.slice(0, -this.unfinished.length) : whole)
  }

  take(): string[] {
    const pieces = this.unfinished ? [...this.pieces, this.unfinished] : this.pieces
    this.length = 0
    this.pieces = []
    this.unfinished = ''
    return pieces
  }

  /** Lines that only scroll by: if more of them wait for a little while, some need not be parsed. */
  isScrolling(emulator: ScrollingEmulator): boolean {
    return scrollsIntoHistory(emulator) && (this.pieces.at(-1) ?? '').search(OTHER_CONTROL) < 0
  }

  /**
   * Answers everything but whole lines that the lines behind them push out of screen and history. Of what stands in
   * them, only the colours last. What could change more is kept, with all before it. The emulator must have parsed
   * all that came before.
   */
  takeSeen(emulator: ScrollingEmulator): string[] {
    const linesKept = (emulator.options.scrollback ?? 0) + 2 * emulator.rows
    const mayLeaveOut = this.length > 2 * linesKept && scrollsIntoHistory(emulator)
    const pieces = this.take()
    const end = mayLeaveOut && startOfLastLines(pieces, linesKept)
    const start = end && harmlessLinesBefore(pieces, end)
    if (!end || !start) return pieces
    return [
      ...between(pieces, { piece: 0, offset: 0 }, start),
      coloursOf(between(pieces, start, end)),
      ...between(pieces, end, { piece: pieces.length, offset: 0 }),
    ]
  }
}

/** On the normal screen, with nothing above or below that stays in place. */
function scrollsIntoHistory(emulator: Emulator): boolean {
  const internals = emulatorInternals(emulator)
  if (!internals || emulator.buffer.active.type !== 'normal') return false
  const { scrollTop, scrollBottom } = internals.buffer
  return scrollTop === 0 && scrollBottom === emulator.rows - 1
}

/** Where at least so many last lines begin, behind a line that ends in CR LF. */
function startOfLastLines(pieces: string[], lines: number): Position | null {
  let count = 0
  for (let piece = pieces.length - 1; piece >= 0; piece--) {
    const text = pieces[piece]!
    for (let at = text.lastIndexOf('\n'); at > 0; at = text.lastIndexOf('\n', at - 1)) {
      if (count++ >= lines && text.charAt(at - 1) === '\r') return { piece, offset: at + 1 }
    }
  }
  return null
}

/** Where the whole lines before `end` begin that change nothing but themselves and the colours of what follows. */
function harmlessLinesBefore(pieces: string[], end: Position): Position | null {
  let start = { piece: 0, offset: 0 }
  for (let piece = end.piece; piece >= 0; piece--) {
    const text = piece === end.piece ? pieces[piece]!.slice(0, end.offset) : pieces[piece]!
    const offset = afterLast(OTHER_CONTROL, text)
    if (offset === 0) continue
    start = { piece, offset }
    break
  }
  // The first line may have begun before, and only whole lines can go.
  for (let { piece, offset } = start; piece <= end.piece; piece++, offset = 0) {
    const lineEnd = pieces[piece]!.indexOf('\r\n', offset)
    if (lineEnd < 0) continue
    const isBefore = piece < end.piece || lineEnd + 2 < end.offset
    return isBefore ? { piece, offset: lineEnd + 2 } : null
  }
  return null
}

/** The colours that these texts leave set, as control sequences. */
function coloursOf(texts: string[]): string {
  let colours = ''
  for (const text of texts.reverse()) {
    const reset = Math.max(...RESETS.map(sequence => text.lastIndexOf(sequence)))
    colours = (text.slice(Math.max(0, reset)).match(COLOURS) ?? []).join('') + colours
    // It makes all before it pointless.
    if (reset >= 0) break
  }
  return colours
}

function between(pieces: string[], start: Position, end: Position): string[] {
  const texts = pieces.slice(start.piece, end.piece + 1)
  if (end.piece < pieces.length) texts.push(texts.pop()!.slice(0, end.offset))
  if (texts.length > 0) texts[0] = texts[0]!.slice(start.offset)
  return texts
}

function afterLast(pattern: RegExp, text: string): number {
  let end = 0
  pattern.lastIndex = 0
  while (pattern.test(text)) end = pattern.lastIndex
  return end
}

/** Any control character but those of lines, and of sequences that colour or erase in a line. */
const OTHER_CONTROL = /[\0-\x08\x0b\x0c\x0e-\x1a\x1c-\x1f\x7f-\x9f]|\x1b(?!\[[\d;:]*[mK])/g
const COLOURS = /\x1b\[[\d;:]*m/g
const RESETS = ['\x1b[m', '\x1b[0m']
const UNFINISHED_SEQUENCE = /\x1b(?:\[[\d;:]*)?$/
/** Longer ones are not colours. */
const LONGEST_SEQUENCE = 64
