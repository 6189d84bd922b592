/** One character as a terminal drew it. A wide character is one cell. */
export interface Cell {
  /** Empty where nothing was ever written. */
  text: string
  dim: boolean
  inverse: boolean
  /** `DEFAULT_COLOR`, a palette index from 0 to 255, or `RGB_COLOR` plus 0xRRGGBB: equal numbers are equal colours. */
  color: number
  hasBackground: boolean
}

export const DEFAULT_COLOR = -1
export const RGB_COLOR = 0x1000000

export interface ScreenLine {
  /** The terminal itself broke the line above here: both are one line of the program. */
  readonly continuesAbove: boolean
  /** The text at full width, trailing blanks included, or the part between two columns. */
  text(fromColumn?: number, toColumn?: number): string
  /** The text without the columns behind it, which is much quicker to read. */
  shortText(): string
  /** All of them, or those between two columns. */
  cells(fromColumn?: number, toColumn?: number): Cell[]
  /** The column behind those that follow this one in the same background. */
  backgroundEnd(column: number): number
}

/**
 * What the screen readers need of a terminal: its active buffer at this moment. A screen and its lines are
 * for reading at once; they are not valid any more when the terminal has taken in further output.
 */
export interface TerminalScreen {
  /** The rows shown, top to bottom. */
  shown(): ScreenLine[]
  /** The history, oldest line first, then the rows shown. */
  lines(): ScreenLine[]
  /** The text of the cursor's line that stands before the cursor, soft-wrapped rows joined. */
  textBeforeCursor(): string
  /** The rest of the cursor's row. */
  textFromCursor(): string
  /** The cursor's place among the rows shown. */
  cursorRow(): number
  cursorColumn(): number
  isCursorHidden(): boolean
}
