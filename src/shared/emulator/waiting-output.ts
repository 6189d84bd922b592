/** The most lines that a view's emulator keeps above its screen. */
export const HISTORY_LINES = 10_000

/** A place in the pieces: before the character at `offset`. */
interface Position {
  piece: number
  offset: number
}

/**
 * Output that waits until there is time for it. Kept in the pieces it came in: to join them costs more than to look
 * through them.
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

  /** It ends with lines that only scroll by: if more of them wait for a little while, some need not be parsed. */
  get endsInLines(): boolean {
    return (this.pieces.at(-1) ?? '').search(OTHER_CONTROL) < 0
  }

  /**
   * Answers everything but lines that nobody could ever see, since so many plain lines follow right behind them that they
   * leave the screen and this long a history. Of what stands in them, only the colours last.
   */
  takeSeen(history: number, rows: number): string[] {
    if (this.length <= 2 * history) return this.take()
    const seen: string[] = []
    let plain: string[] = []
    for (const piece of this.take()) {
      const control = piece.search(OTHER_CONTROL)
      if (control < 0) {
        plain.push(piece)
        continue
      }
      const rest = afterLast(OTHER_CONTROL, piece, control)
      plain.push(piece.slice(0, control))
      seen.push(...seenLines(plain, history, rows), piece.slice(control, rest))
      plain = [piece.slice(rest)]
    }
    seen.push(...seenLines(plain, history, rows))
    return seen
  }
}

/** In place of most whole lines before the last ones, only their colours. */
function seenLines(pieces: string[], history: number, rows: number): string[] {
  const end = startOfLastLines(pieces, history + 2 * rows)
  // The first ones may stay on the screen, above the part that scrolls.
  const start = end && endOfFirstLines(pieces, rows)
  if (!start || start.piece > end.piece || (start.piece === end.piece && start.offset >= end.offset))
    return pieces
  return [
    ...between(pieces, { piece: 0, offset: 0 }, start),
    coloursOf(between(pieces, start, end)),
    ...between(pieces, end, { piece: pieces.length, offset: 0 }),
  ]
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

/** Behind so many first lines, where one ends in CR LF. */
function endOfFirstLines(pieces: string[], lines: number): Position | null {
  let count = 0
  for (const [piece, text] of pieces.entries()) {
    for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
      if (++count > lines && text.charAt(at - 1) === '\r') return { piece, offset: at + 1 }
    }
  }
  return null
}

/** The colours that these texts leave set, as control sequences. */
function coloursOf(texts: string[]): string {
  let colours = ''
  for (const text of texts.reverse()) {
    if (!text.includes('\x1b')) continue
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

function afterLast(pattern: RegExp, text: string, from: number): number {
  let end = from
  pattern.lastIndex = from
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
