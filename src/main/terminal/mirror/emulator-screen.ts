/*
 * Lets the screen readers look at an emulator through the `TerminalScreen` interface. Each call
 * takes the buffer that is active at that moment, so a full-screen program hides the shell's
 * buffer. Rows are handed out as thin wrappers that ask the emulator for text and cells only when
 * a reader wants them, and a row that doesn't exist reads as an empty one.
 */
import type { IBufferCell, IBufferLine, Terminal } from '@xterm/headless'
import { emulatorInternals, onlyRead, quickText } from '../../../shared/emulator/internals'
import {
  type Cell,
  DEFAULT_COLOR,
  RGB_COLOR,
  type ScreenLine,
  type TerminalScreen,
} from '../../agent-programs/screen/terminal-screen'

/** The screen of a terminal emulator, for the screen readers. */
export class EmulatorScreen implements TerminalScreen {
  constructor(private readonly terminal: Pick<Terminal, 'buffer' | 'rows'>) {}

  shown(): ScreenLine[] {
    const { baseY } = this.terminal.buffer.active
    // `baseY` is the top of the live screen, not of a view that somebody scrolled up.
    return this.linesBetween(baseY, baseY + this.terminal.rows)
  }

  lines(): ScreenLine[] {
    return this.linesBetween(0, this.terminal.buffer.active.length)
  }

  textBeforeCursor(): string {
    const buffer = this.terminal.buffer.active
    let row = buffer.baseY + buffer.cursorY
    let text = buffer.getLine(row)?.translateToString(false, 0, buffer.cursorX) ?? ''
    // Steps up for as long as the current row continues the one above. Those rows come untrimmed,
    // so that blanks at a wrap survive: with 10 columns and the cursor at column 3 of the second
    // row, the text has 13 narrow characters.
    while (buffer.getLine(row)?.isWrapped) text = (buffer.getLine(--row)?.translateToString() ?? '') + text
    return text
  }

  textFromCursor(): string {
    const { baseY, cursorX, cursorY } = this.terminal.buffer.active
    return this.terminal.buffer.active.getLine(baseY + cursorY)?.translateToString(true, cursorX) ?? ''
  }

  cursorRow(): number {
    return this.terminal.buffer.active.cursorY
  }

  cursorColumn(): number {
    return this.terminal.buffer.active.cursorX
  }

  isCursorHidden(): boolean {
    return emulatorInternals(this.terminal)?.cursorHidden ?? false
  }

  private linesBetween(start: number, end: number): ScreenLine[] {
    const { active } = this.terminal.buffer
    return onlyRead(() =>
      Array.from({ length: end - start }, (_, index) => new EmulatorLine(active.getLine(start + index))),
    )
  }
}

class EmulatorLine implements ScreenLine {
  constructor(private readonly line: IBufferLine | undefined) {}

  get continuesAbove(): boolean {
    return this.line?.isWrapped ?? false
  }

  text(fromColumn?: number, toColumn?: number): string {
    return this.line?.translateToString(false, fromColumn, toColumn) ?? ''
  }

  shortText(): string {
    if (!this.line) return ''
    return quickText(this.line) ?? this.line.translateToString(true)
  }

  backgroundEnd(column: number): number {
    const first = this.line?.getCell(column)
    let end = column
    // `end` is the first column that differs, or the end of the line. With one background in
    // columns 4 to 9, asking for 4 answers 10. Without a cell at `column`, that column itself
    // comes back.
    for (let cell = first; cell && first && hasSameBackground(cell, first); ) {
      cell = this.line?.getCell(++end)
    }
    return end
  }

  cells(fromColumn = 0, toColumn = this.line?.length ?? 0): Cell[] {
    const cells: Cell[] = []
    let cell: IBufferCell | undefined
    for (let column = fromColumn; column < toColumn; column++) {
      // One cell object is read into again and again, so whatever is kept has to be copied out
      // before the next turn.
      cell = this.line?.getCell(column, cell)
      // The second half of a wide character has no width of its own.
      if (!cell || cell.getWidth() === 0) continue
      cells.push({
        text: cell.getChars(),
        dim: cell.isDim() !== 0,
        inverse: cell.isInverse() !== 0,
        color: foreground(cell),
        hasBackground: !cell.isBgDefault(),
      })
    }
    return cells
  }
}

function hasSameBackground(a: IBufferCell, b: IBufferCell): boolean {
  return a.getBgColorMode() === b.getBgColorMode() && a.getBgColor() === b.getBgColor()
}

function foreground(cell: IBufferCell): number {
  if (cell.isFgDefault()) return DEFAULT_COLOR
  // The added constant keeps an RGB value from reading as the palette colour with the same number.
  return cell.isFgRGB() ? RGB_COLOR + cell.getFgColor() : cell.getFgColor()
}
