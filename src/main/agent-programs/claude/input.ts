import { encodePaste } from '../../../shared/text/terminal-input'
import type { TextPiece } from '../agent-program'
import { isInputBoxRule, isScrolledRule, lowestRules, panelAboveBox, ruledBoxEnd } from '../screen/input-box'
import { isCursorBelowAll } from '../screen/ruled-box'
import type { TerminalScreen } from '../screen/terminal-screen'
import { isBlank, paragraphsOf } from '../screen/text'
import { asPaste } from '../text-pieces'

/** Of what comes in one piece and is longer, the model is told that it was quoted. */
const PIECE = { characters: 700, lines: 2 }
/** More pieces would take too long. So long a text is a document anyway. */
const MOST_PIECES = 400

/** Where the rows of the box begin, behind its glyph. */
const TEXT_COLUMN = 2
/** The first row of the box. "!" stands there while commands are run. */
const FIRST_ROW = /^[❯!]\s/
/** A further row of the box. Panels have such rows, too, but something else above them. */
const FURTHER_ROW = /^\s\s/
/** The box below the list of all agents, which starts another one. */
const STARTS_ANOTHER = /^❯\s+describe a task for a new session/

const WORD_IN_BOX = /^❯\s(\/\S+)\s*$/
const LISTED_COMMAND = /^ {2}[❯ ] \/\S|^ {2}No commands match /
const MARKED_COMMAND = /^ {2}❯ /
const COMMAND_BELOW = /^ {2}\/\S/
/** The other ones stand in brackets. */
const COMMAND_NAMES = /(\/\S+)(?: \(([^)]+)\))?\s/
/** To the beginning of the text, and a blank there. */
const MAKE_MESSAGE = ['\x1b[H', encodePaste(' ')]

/** The cursor is always hidden, but its place is where the program takes keys. */
export function hasCursorInClaudeBox(screen: TerminalScreen, isTelling = false): boolean | null {
  const rows = screen.shown().map(line => line.text())
  const cursorRow = screen.cursorRow()
  if (isCursorBelowAll(screen)) {
    // Up to version 2.1.80, it always stands below everything. Since then, only below what has no place for it.
    return !isTelling && endsInBox(rows) && !panelAboveBox(rows) ? null : false
  }
  // On its way through the rows of the box, while that is drawn below a panel.
  if (screen.cursorColumn() < TEXT_COLUMN) return false

  const first = rows.findLastIndex((row, index) => index <= cursorRow && !FURTHER_ROW.test(row))
  const above = rows[first - 1]
  const row = rows[first] ?? ''
  // A box that is taller than the terminal looks like some panels that are. While it works, others stand above the box.
  if (above === undefined && (first < 0 || FIRST_ROW.test(row))) {
    const below = rows.slice(cursorRow)
    const edge = below.find(row => !FURTHER_ROW.test(row)) ?? ''
    return isInputBoxRule(edge) && ruledBoxEnd(below) < 0 ? null : false
  }
  if (!FIRST_ROW.test(row)) return first < cursorRow && isScrolledRule(row)
  return isInputBoxRule(above ?? '') && !STARTS_ANOTHER.test(row)
}

/** The lowest thing drawn is a box, perhaps one whose upper rows don't fit on the screen. */
function endsInBox(rows: readonly string[]): boolean {
  if (ruledBoxEnd(rows) >= 0) return true
  const [bottom = 0, top] = lowestRules(rows)
  const last = rows[bottom - 1] ?? ''
  return top === undefined && !isBlank(last) && (FIRST_ROW.test(last) || FURTHER_ROW.test(last))
}

/**
 * Claude Code lists the commands that a word with a slash looks like, and Enter takes the marked one. Only a command's own names are
 * meant for that. What it can't place would be lost.
 */
export function claudeKeysBeforeEnter(screen: TerminalScreen): readonly string[] {
  const rows = screen.shown().map(line => line.text())
  const [bottom = 0, top = 0] = lowestRules(rows)
  const word = bottom === top + 2 && WORD_IN_BOX.exec(rows[top + 1]!)?.[1]
  if (!word) return []
  const above = (paragraphsOf(rows.slice(0, top)).at(-1) ?? []).filter(row => LISTED_COMMAND.test(row))
  // Former versions list them below, and mark the first one by its colour (seen in 2.0.77).
  const below = rows.slice(bottom + 1).filter(row => COMMAND_BELOW.test(row))
  const marked = above.find(row => MARKED_COMMAND.test(row)) ?? (above.length === 0 ? below[0] : undefined)
  const [, name, others = ''] = COMMAND_NAMES.exec(marked ?? '') ?? []
  const isOwnName = name === word || others.split(', ').includes(word.slice(1))
  return !isOwnName && above.length + below.length > 0 ? MAKE_MESSAGE : []
}

/** Pastes, since keys would be commands in vim mode. */
export function claudePieces(text: string, hasCursor: boolean | null): TextPiece[] {
  // Enter behind a backslash adds a line.
  const whole = text.endsWith('\\') ? `${text} ` : text
  // Former versions lose some of several, and say nothing of quotes.
  if (hasCursor === null) return asPaste(whole)
  const pieces: string[] = []
  for (let rest = whole; rest !== ''; ) {
    const end = endOfPiece(rest)
    pieces.push(rest.slice(0, end))
    rest = rest.slice(end)
    if (pieces.length > MOST_PIECES) return asPaste(whole)
  }
  return pieces.flatMap(asPaste)
}

function endOfPiece(text: string): number {
  let end = -1
  for (let line = 0; line < PIECE.lines; line++) {
    end = text.indexOf('\n', end + 1)
    if (end < 0) break
  }
  const length = Math.min(end < 0 ? text.length : end, PIECE.characters)
  // A character of two units stays whole.
  return length < text.length && /[\ud800-\udbff]/.test(text[length - 1]!) ? length - 1 : length
}
