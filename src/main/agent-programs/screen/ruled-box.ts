import { type InputBoxReading, isScrolledRule, lowestRules } from './input-box'
import { type Cell, DEFAULT_COLOR, type ScreenLine, type TerminalScreen } from './terminal-screen'
import { collapseSpaces, isBlank } from './text'

const PROMPT_GLYPH = '❯'
/** The palette colour in which an older Claude Code draws its suggestion. */
const BRIGHT_BLACK = 8
/** Holds the cursor's place while a box is read: this character never stands on a screen. */
const CURSOR_MARK = '\0'
/** Stands after the glyph while a connected editor has something selected. */
const CLAUDE_IDE_PILL = /^[ \u00a0]?\[⧉ [^\]\r\n]+\] ?/
/** The tip in an empty box, which a terminal without colours can't show dim. */
const NO_COLOR_TIP = /^Try "[^"]+"$/

/** What Claude Code's input box holds, or null when no box is drawn. */
export function readRuledBox(screen: TerminalScreen): InputBoxReading | null {
  const lines = screen.shown()
  const [bottom, top] = lowestRules(lines.map(line => line.text()))
  if (bottom === undefined) return null
  if (isScrolledRule(lines[bottom]!.text())) return readEnd(lines.slice(bottom + 1))
  if (isOpenBelow(lines, bottom)) return readRows(screen, lines.slice(bottom + 1))
  if (top !== undefined) {
    const inBox = lines.slice(top + 1, bottom)
    return isScrolledRule(lines[top]!.text()) ? readEnd(inBox) : readRows(screen, inBox)
  }
  const hasCursor = screen.cursorRow() < bottom || isCursorBelowAll(screen)
  const isTaller = hasCursor && lines.slice(1, bottom).every(isFurtherRow)
  return readEnd(isTaller ? lines.slice(0, bottom) : [])
}

/** Of a text whose beginning is out of sight. */
const readEnd = (lines: readonly ScreenLine[]): InputBoxReading => ({
  typed: filledRows(readBox(lines).typed, '').join(' '),
  suggestion: '',
  clipped: true,
})

/** In a terminal of few rows, the lower rule is missing. */
const isOpenBelow = (lines: readonly ScreenLine[], rule: number) =>
  lines[rule + 1]?.text(0, 1) === PROMPT_GLYPH

/** Where former versions leave it, whatever they show. */
export const isCursorBelowAll = (screen: TerminalScreen) =>
  screen.cursorColumn() === 0 &&
  screen
    .shown()
    .slice(screen.cursorRow())
    .every(line => isBlank(line.text()))

const isFurtherRow = (line: ScreenLine) => isBlank(line.text(0, 2))

function readRows(screen: TerminalScreen, lines: readonly ScreenLine[]): InputBoxReading {
  const box = readBox(lines)
  const typedRows = filledRows(box.typed, box.hasSuggestion ? '' : box.cursor)
  const suggestion = filledRows(box.suggested, box.hasSuggestion ? box.cursor : '').join(' ')
  const typed = stripPromptGlyph(typedRows.join(' '))

  if (typedRows.length === 1 && NO_COLOR_TIP.test(typed) && viewportColorless(screen)) {
    return { typed: '', typedRows: 0, suggestion }
  }
  const endsInSpace = typed !== '' && hasSpaceBeforeCursor(lines.at(-1)!)
  return { typed, typedRows: typedRows.length, ...(endsInSpace && { endsInSpace }), suggestion }
}

/** Trailing spaces are read as nothing, but the cursor stands behind them. */
function hasSpaceBeforeCursor(line: ScreenLine): boolean {
  const cells = line.cells()
  const cursor = cells.findLastIndex(cell => cell.inverse)
  return cursor > 0 && cells.slice(cursor - 1).every(cell => isBlank(cell.text))
}

/** The text without a prompt glyph in front. */
function stripPromptGlyph(text: string): string {
  return text.replace(/^[❯>]\s*/, '').trim()
}

/** How many characters the editor's pill takes at the start of the text after the prompt glyph. */
function idePillCells(textAfterGlyph: string): number {
  return Array.from(CLAUDE_IDE_PILL.exec(textAfterGlyph)?.[0] ?? '').length
}

/** Whether nothing on the screen has a colour or is dim: the terminal, or the person, wants none. */
function viewportColorless(screen: TerminalScreen): boolean {
  const isPlain = (cell: Cell) => cell.color === DEFAULT_COLOR && !cell.hasBackground && !cell.dim
  return screen.shown().every(line => line.cells().every(isPlain))
}

interface BoxText {
  typed: string[]
  suggested: string[]
  hasSuggestion: boolean
  /** The character under the cursor when it stands on the first one, else empty. */
  cursor: string
}

/**
 * Sorts the box's characters into typed and suggested text. The cursor's character is drawn inverse and never
 * dim, even on a suggestion's first letter: whose letter it is shows only when the whole box is read.
 */
function readBox(lines: readonly ScreenLine[]): BoxText {
  const greyIsSuggested = lines[0]?.text().trimStart().startsWith('>') ?? false
  const box: BoxText = { typed: [], suggested: [], hasSuggestion: false, cursor: '' }
  let promptSeen = false
  let atFirstCharacter = false
  let pillCells = 0

  for (const line of lines) {
    let typed = ''
    let suggested = ''
    const cells = line.cells()
    for (const [index, cell] of cells.entries()) {
      if (!promptSeen && cell.text === PROMPT_GLYPH) {
        promptSeen = true
        atFirstCharacter = true
        pillCells = idePillCells(textOf(cells.slice(index + 1)))
        typed += cell.text
        continue
      }
      const inPill = pillCells > 0
      if (inPill) pillCells--
      if (inPill || isBlank(cell.text)) {
        typed += ' '
        suggested += ' '
        continue
      }
      if (cell.dim || (greyIsSuggested && cell.color === BRIGHT_BLACK)) {
        suggested += cell.text
        box.hasSuggestion = true
      } else if (atFirstCharacter && cell.inverse) {
        box.cursor = cell.text
        typed += CURSOR_MARK
        suggested += CURSOR_MARK
      } else {
        typed += cell.text
      }
      atFirstCharacter = false
    }
    box.typed.push(collapseSpaces(typed))
    box.suggested.push(collapseSpaces(suggested))
  }
  return box
}

function textOf(cells: readonly Cell[]): string {
  return cells
    .map(cell => cell.text || ' ')
    .join('')
    .trimEnd()
}

function filledRows(rows: readonly string[], cursorText: string): string[] {
  return rows.map(row => row.replace(CURSOR_MARK, () => cursorText)).filter(row => row !== '')
}
