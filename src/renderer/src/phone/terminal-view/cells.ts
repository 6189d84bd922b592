import type { ITheme } from '@xterm/xterm'
import type { CSSProperties } from 'react'

/** Draws the emulator's rows as text of the page. */

/** What is read of a cell, as the emulator offers it. */
export interface Cell {
  getChars(): string
  /** 0 for the second half of a wide character. */
  getWidth(): number
  isBold(): number
  isDim(): number
  isItalic(): number
  isUnderline(): number
  isInverse(): number
  isInvisible(): number
  isFgDefault(): boolean
  isFgRGB(): boolean
  getFgColor(): number
  isBgDefault(): boolean
  isBgRGB(): boolean
  getBgColor(): number
}

export interface Row {
  readonly isWrapped: boolean
  getCell(column: number): Cell | undefined
}

/** Letters of one look. */
export interface Run {
  text: string
  look: CSSProperties
}

const ANSI = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const
const BRIGHT = [
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const
/** The emulator's own, where a theme has none. */
const XTERM_ANSI = [
  ...['#2e3436', '#cc0000', '#4e9a06', '#c4a000', '#3465a4', '#75507b', '#06989a', '#d3d7cf'],
  ...['#555753', '#ef2929', '#8ae234', '#fce94f', '#729fcf', '#ad7fa8', '#34e2e2', '#eeeeec'],
]
/** The levels of the colour cube. */
const CUBE = [0, 95, 135, 175, 215, 255]

const hex = (value: number, digits: number) => value.toString(16).padStart(digits, '0')

export function paletteColor(index: number, theme: ITheme): string {
  if (index < 16) return theme[[...ANSI, ...BRIGHT][index]!] ?? XTERM_ANSI[index]!
  if (index >= 232) return `#${hex(8 + (index - 232) * 10, 2).repeat(3)}`
  const place = index - 16
  const levels = [Math.floor(place / 36), Math.floor(place / 6) % 6, place % 6]
  return `#${levels.map(level => hex(CUBE[level]!, 2)).join('')}`
}

/** "default", or how the cell names its colour. */
type Color = 'default' | { isRgb: boolean; value: number }

const frontOf = (cell: Cell): Color =>
  cell.isFgDefault() ? 'default' : { isRgb: cell.isFgRGB(), value: cell.getFgColor() }
const backOf = (cell: Cell): Color =>
  cell.isBgDefault() ? 'default' : { isRgb: cell.isBgRGB(), value: cell.getBgColor() }

/** Bold letters take the brighter one of the first colours. */
function css(color: Color, theme: ITheme, isBold = false): string | undefined {
  if (color === 'default') return undefined
  const { isRgb, value } = color
  return isRgb ? `#${hex(value, 6)}` : paletteColor(isBold && value < 8 ? value + 8 : value, theme)
}

export function cellStyle(cell: Cell, theme: ITheme): CSSProperties {
  const isBold = cell.isBold() !== 0
  const isInverse = cell.isInverse() !== 0
  const front =
    css(isInverse ? backOf(cell) : frontOf(cell), theme, isBold) ?? (isInverse ? theme.background : undefined)
  const back =
    css(isInverse ? frontOf(cell) : backOf(cell), theme) ?? (isInverse ? theme.foreground : undefined)
  const dimmed = `color-mix(in srgb, ${front ?? theme.foreground} 55%, transparent)`
  const color = cell.isInvisible() ? 'transparent' : cell.isDim() ? dimmed : front
  return {
    ...(color && { color }),
    ...(back && { background: back }),
    ...(isBold && { fontWeight: 'bold' }),
    ...(cell.isItalic() && { fontStyle: 'italic' }),
    ...(cell.isUnderline() && { textDecoration: 'underline' }),
  }
}

/** Equal for cells that look alike. */
const lookOf = (cell: Cell) =>
  [
    cell.isBold(),
    cell.isDim(),
    cell.isItalic(),
    cell.isUnderline(),
    cell.isInverse(),
    cell.isInvisible(),
    cell.isFgDefault() ? '' : cell.isFgRGB(),
    cell.getFgColor(),
    cell.isBgDefault() ? '' : cell.isBgRGB(),
    cell.getBgColor(),
  ].join()

const isBlank = (cell: Cell) =>
  (cell.getChars() || ' ') === ' ' && cell.isBgDefault() && cell.isInverse() === 0

/** The column after the last cell between these that shows something; `start` when there is none. */
function endOfText(row: Row, end: number, start = 0): number {
  for (let column = end - 1; column >= start; column--) {
    const cell = row.getCell(column)
    if (cell && cell.getWidth() > 0 && !isBlank(cell)) return column + cell.getWidth()
  }
  return start
}

function runsOf(row: Row, start: number, end: number, theme: ITheme): Run[] {
  const runs: Run[] = []
  let last = ''
  for (let column = start; column < end; column++) {
    const cell = row.getCell(column)
    if (!cell || cell.getWidth() === 0) continue
    const text = cell.getChars() || ' '
    const look = lookOf(cell)
    if (runs.length > 0 && look === last) runs.at(-1)!.text += text
    else runs.push({ text, look: cellStyle(cell, theme) })
    last = look
  }
  return runs
}

/** A row whose columns stand as in the grid. */
export const gridRow = (row: Row, cols: number, theme: ITheme): Run[] =>
  runsOf(row, 0, Math.min(endOfText(row, cols), cols), theme)

/** The characters that boxes and rules are drawn with. */
const BOX = /^[\u2500-\u259f]$/
/** With so many blanks before it, the right side of a box is left out: it would stand anywhere in a folded line. */
const FRAME_PADDING = 2

function endWithoutFrame(row: Row, [start, until]: Part): number {
  const end = endOfText(row, until, start)
  if (end === start || !BOX.test(row.getCell(end - 1)?.getChars() ?? '')) return end
  const before = endOfText(row, end - 1, start)
  return end - 1 - before >= FRAME_PADDING ? before : end
}

/** Of a row that goes on in the next one: a blank at its end belongs to the text, but not the place that a wide letter left. */
function endOfFull(row: Row, [start, until]: Part): number {
  let end = until
  while (end > start && row.getCell(end - 1)?.getChars() === '' && row.getCell(end - 1)?.getWidth() !== 0)
    end--
  return end
}

const textOf = (runs: readonly Run[]) => runs.map(({ text }) => text).join('')

export interface FoldedLine {
  runs: Run[]
  /** The cursor is the run at this place. */
  cursor: number | null
  /** It is drawn across the screen, and not folded. */
  isRule: boolean
}

/** The columns from the first to before the last. */
type Part = readonly [first: number, last: number]

/** A program that parts the screen into several beside each other draws a line from top to bottom, but for a title or a footer. */
const UPRIGHT = /^[│┃║]$/
const ROWS_WITHOUT = 3
const MIN_PARTED_ROWS = 6

function partsOf(rows: readonly Row[], cols: number): Part[] {
  const isUpright = (column: number) => {
    const { length } = rows.filter(row => UPRIGHT.test(row.getCell(column)?.getChars() ?? ''))
    return length >= Math.max(MIN_PARTED_ROWS, rows.length - ROWS_WITHOUT)
  }
  const lines = Array.from({ length: cols }, (_, column) => column).filter(isUpright)
  // That is a frame, or a table.
  if (lines[0] === 0) return [[0, cols]]
  return [-1, ...lines].map((line, index) => [line + 1, lines[index] ?? cols])
}

const MIN_RULE_LENGTH = 8

const isRule = (text: string) => {
  const letters = [...text.replaceAll(/\s/g, '')]
  return letters.length >= MIN_RULE_LENGTH && letters.every(letter => BOX.test(letter))
}

interface FoldOptions {
  first: number
  count: number
  cols: number
  theme: ITheme
  /** Null when it isn't shown. */
  cursor: { row: number; column: number } | null
}

/**
 * Rows as lines that the page folds anew: what the terminal wrapped is one line again, and what stands side by side comes one
 * below the other.
 */
export function foldRows(rowAt: (index: number) => Row | undefined, options: FoldOptions): FoldedLine[] {
  const { first, count, cols, theme, cursor } = options
  const rows = Array.from({ length: count }, (_, index) => rowAt(first + index)).filter(
    row => row !== undefined,
  )
  const parts = partsOf(rows, cols)
  const between = { runs: [{ text: '─'.repeat(cols), look: {} }], cursor: null, isRule: true }
  return parts.flatMap((part, index) => {
    const isHere = cursor && cursor.column >= part[0] && (cursor.column < part[1] || part[1] === cols)
    const own = isHere ? { ...cursor, row: cursor.row - first } : null
    const lines = foldPart(rows, part, theme, own, parts.length === 1)
    return index > 0 ? [between, ...lines] : lines
  })
}

function foldPart(
  rows: readonly Row[],
  part: Part,
  theme: ITheme,
  cursor: FoldOptions['cursor'],
  isWhole: boolean,
): FoldedLine[] {
  const lines: FoldedLine[] = []
  for (const [index, row] of rows.entries()) {
    const end = isWhole && rows[index + 1]?.isWrapped ? endOfFull(row, part) : endWithoutFrame(row, part)
    const { runs, at } = foldedRow(
      row,
      [part[0], end],
      part[1],
      theme,
      cursor?.row === index ? cursor.column : null,
    )
    // Parted rows are drawn one by one.
    const above = row.isWrapped && isWhole ? lines.at(-1) : undefined
    if (above) {
      if (at !== null) above.cursor = above.runs.length + at
      above.runs.push(...runs)
    } else lines.push({ runs, cursor: at, isRule: false })
  }
  while (lines.length > 0 && lines.at(-1)!.cursor === null && textOf(lines.at(-1)!.runs).trim() === '') {
    lines.pop()
  }
  return lines.map(line => ({ ...line, isRule: isRule(textOf(line.runs)) }))
}

function foldedRow(row: Row, [start, end]: Part, until: number, theme: ITheme, cursorColumn: number | null) {
  if (cursorColumn === null) return { runs: runsOf(row, start, end, theme), at: null }
  const column = Math.min(cursorColumn, until - 1)
  const cell = row.getCell(column)
  const before = runsOf(row, start, column, theme)
  const look = {
    ...(cell && cellStyle(cell, theme)),
    background: theme.cursor!,
    color: theme.background!,
  }
  const width = Math.max(cell?.getWidth() ?? 1, 1)
  const after = runsOf(row, column + width, end, theme)
  return { runs: [...before, { text: cell?.getChars() || ' ', look }, ...after], at: before.length }
}

/** How many rows of history fit above a screen that is lower than its room. */
export function historyRowCount(
  room: number,
  screenHeight: number,
  rows: number,
  scale: number,
  available: number,
): number {
  if (rows <= 0 || scale <= 0 || screenHeight <= 0 || available <= 0) return 0
  const rowHeight = (screenHeight / rows) * scale
  const spare = room - screenHeight * scale
  if (spare < rowHeight) return 0
  return Math.min(Math.floor(spare / rowHeight + 0.000001), available)
}
