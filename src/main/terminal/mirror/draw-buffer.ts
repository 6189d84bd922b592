import type { IBuffer, IBufferCell, IBufferLine } from '@xterm/headless'
import { type CellStyle, isSameStyle, styleSequence } from './cell-style'

const PLAIN = '\x1b[0m'
const WIDE_BLANK = '\u3000'

/** What a running program goes on with. */
export interface ProgramCursor {
  /** The look of the next character. */
  next?: CellStyle | undefined
  /** Where it goes back to when it restores the cursor. */
  saved?: { x: number; y: number; style?: CellStyle | undefined }
}

/**
 * The text that draws a buffer anew in an empty emulator of the same size: the same lines, wraps and looks, the same
 * history above the screen and the cursor in its place.
 */
export function drawBuffer(
  buffer: IBuffer,
  rows: number,
  historyLines: number,
  { next, saved }: ProgramCursor = {},
): string {
  const first = Math.max(0, buffer.length - rows - historyLines)
  const last = lastRowToDraw(buffer, first, rows)
  const pen = new Pen(buffer)
  for (let row = first; row <= last; row++) {
    pen.drawLine(buffer.getLine(row)!, row < last ? buffer.getLine(row + 1) : undefined)
  }
  if (saved) pen.saveCursor(saved)
  pen.placeCursor()
  pen.setStyle(next)
  return pen.text()
}

/** Blank rows at the end serve only to push history up. */
function lastRowToDraw(buffer: IBuffer, first: number, rows: number): number {
  let last = buffer.length - 1
  if (last - first >= rows) return last
  const cell = buffer.getNullCell()
  while (last > first && isUntouched(buffer.getLine(last)!, cell)) last--
  return last
}

/** Each cell is read into the given one: new ones would be half a megabyte for an empty screen. */
function isUntouched(line: IBufferLine, cell: IBufferCell): boolean {
  if (line.isWrapped) return false
  for (let column = 0; column < line.length; column++) {
    line.getCell(column, cell)
    if (cell.getCode() !== 0 || !cell.isBgDefault()) return false
  }
  return true
}

class Pen {
  private readonly lines: string[] = []
  /** Since the last whole line. */
  private drawn = ''
  /** Where the emulator's cursor stands in its row. */
  private column = 0
  /** The look that is set; undefined for none. */
  private style: CellStyle | undefined
  /** Cells are read into these rather than into new ones: a coloured history has a look for each word. */
  private cell: IBufferCell
  private spare: IBufferCell
  private readonly blank: IBufferCell

  constructor(private readonly buffer: IBuffer) {
    this.cell = buffer.getNullCell()
    this.spare = buffer.getNullCell()
    this.blank = buffer.getNullCell()
  }

  text(): string {
    return this.lines.join('') + this.drawn
  }

  drawLine(line: IBufferLine, below: IBufferLine | undefined): void {
    this.column = 0
    for (let column = 0; column < line.length; column++) {
      const cell = line.getCell(column, this.cell)!
      // The second half of a wide character.
      if (cell.getWidth() === 0) continue
      if (cell.getCode() !== 0) this.print(column, cell)
      else if (!cell.isBgDefault()) column += this.colorBlanks(line, column, cell) - 1
    }
    if (below?.isWrapped) this.wrap(line, below)
    else if (below) {
      // A new row takes the background that is set.
      this.setStyle(undefined)
      this.drawn += '\r\n'
    }
    // A text that grew letter by letter takes thirty bytes for each until somebody reads in it.
    this.drawn.charCodeAt(0)
    this.lines.push(this.drawn)
    this.drawn = ''
  }

  saveCursor({ x, y, style }: NonNullable<ProgramCursor['saved']>): void {
    this.setStyle(style)
    this.drawn += `\x1b[${y + 1};${x + 1}H\x1b7`
  }

  placeCursor(): void {
    const { cursorX, cursorY, baseY } = this.buffer
    const line = this.buffer.getLine(baseY + cursorY)
    if (!line || cursorX < line.length) {
      this.drawn += `\x1b[${cursorY + 1};${cursorX + 1}H`
      return
    }
    // Behind the last column the cursor waits to wrap. Only printing there takes it to that place.
    let last = line.length - 1
    if (line.getCell(last, this.cell)!.getWidth() === 0) last--
    this.drawn += `\x1b[${cursorY + 1};${last + 1}H`
    this.column = last
    this.print(last, line.getCell(last, this.cell)!)
  }

  setStyle(style: CellStyle | undefined): void {
    if (!style || style.isAttributeDefault()) {
      if (this.style) this.drawn += PLAIN
      this.style = undefined
      return
    }
    if (this.style && isSameStyle(style, this.style)) return
    this.drawn += styleSequence(style)
    this.style = style
    // That cell is kept to compare with, so read the next one elsewhere.
    if (style === this.cell) [this.cell, this.spare] = [this.spare, this.cell]
  }

  private print(column: number, cell: IBufferCell): void {
    this.moveTo(column)
    this.setStyle(cell)
    this.drawn += cell.getChars() || ' '
    this.column += cell.getWidth()
  }

  /** Draws a run of blank cells of one background, and answers how many there were. */
  private colorBlanks(line: IBufferLine, start: number, cell: IBufferCell): number {
    this.moveTo(start)
    this.setStyle(cell)
    let end = start + 1
    while (end < line.length) {
      const next = line.getCell(end, this.blank)!
      if (next.getChars() !== '' || next.getWidth() === 0 || !isSameStyle(next, cell)) break
      end++
    }
    this.drawn += `\x1b[${end - start}X`
    return end - start
  }

  /** Makes the emulator itself go on in the next row: it does when a character finds no room in this one. */
  private wrap(line: IBufferLine, below: IBufferLine): void {
    const last = line.length - 1
    const isWide = below.getCell(0, this.blank)!.getWidth() === 2
    if (this.column <= last) {
      const cell = line.getCell(last, this.cell)!
      if (!isWide) this.print(last, cell)
      else {
        // A wide character leaves the last cell of the row free, in its own background.
        this.moveTo(last)
        this.setStyle(cell)
      }
    }
    this.drawn += isWide ? `${WIDE_BLANK}\x1b[2D` : ' \b'
    this.setStyle(undefined)
    this.drawn += `\x1b[${line.length}X`
  }

  private moveTo(column: number): void {
    if (column > this.column) this.drawn += `\x1b[${column - this.column}C`
    this.column = column
  }
}
