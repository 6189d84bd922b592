import { codexBuiltins } from '../../../shared/conversation/builtin-commands'
import type { TextPiece } from '../agent-program'
import { holdsFirstMessage, isBusyRow, isCodexAskHint, namesCodexKey } from '../screen/busy'
import { type InputBoxReading, isInputBoxRule } from '../screen/input-box'
import { endsInPanelKeys } from '../screen/key-hints'
import { screenRows } from '../screen/rows'
import type { Cell, ScreenLine, TerminalScreen } from '../screen/terminal-screen'
import { collapseSpaces, isBlank, paragraphsOf } from '../screen/text'
import { asPaste, withoutList } from '../text-pieces'
import { stateInTitle } from './title'

export const CODEX_PROMPT_GLYPH = '›'
/** Behind the prompt and a blank. */
const TEXT_COLUMN = 2
/** In place of the prompt while commands are run. */
const SHELL_GLYPH = '!'
/** Dots that drift through an empty composer and beside it, after the start or for as long as it is empty. */
const DRIFTING_DOT = /^[\u2801-\u28ff]$/
/** Codex counts the cells of some emoji and letters differently, and leaves pieces of former texts behind those. */
const LEFT_OVER = /\s{3}.*/
const COMMAND = /^\/([a-z][\w:-]*)(?=\s|$)/

const LISTED_COMMAND = /^[› ] \/\S+\s/

/** Says that something is looked for in earlier messages, by what is typed now. */
const SEARCH = /^\s*reverse-i-search:/
const RUNS_COMMAND = /^\s+▸ (?:\d+ tool calls · )?Running\s/
const QUEUE_KEY = '\t'

/** To the beginning of a row, and a blank there: what follows is no command then. */
const MAKE_MESSAGE = ['\x01 ']

/** Stands behind the first row of a text whose beginning has no room in the composer. */
const MORE_ABOVE = /\s↑\s*$/

/**
 * What Codex's composer holds, or null when it shows none. Only its first row is read, enough to tell a used
 * composer from an empty one: Codex prints key hints and its status in the rows below. Of a text that is too long for it, that
 * would be any row, so its end is read.
 */
export function readCodexInput(screen: TerminalScreen): InputBoxReading | null {
  const lines = screen.shown()
  // Earlier prompts of the conversation have the same glyph, but dim.
  const withCursor = rowWithCursor(screen, lines)
  const row =
    withCursor ?? lines.findLast(line => line.text(0, 1) === CODEX_PROMPT_GLYPH && !line.cells()[0]?.dim)
  if (!row) return null

  if (MORE_ABOVE.test(row.text())) {
    // While it draws, the cursor may be anywhere.
    const below = lines.slice(lines.indexOf(row) + 1, screen.cursorRow() + 1)
    const typed = collapseSpaces(
      [textIn(row).replace(MORE_ABOVE, ''), ...below.map(line => textIn(line))].join(' '),
    )
    return { typed, suggestion: '', clipped: true }
  }
  const shell = row.text(0, 1) === SHELL_GLYPH ? SHELL_GLYPH : ''
  const hasCursor = withCursor !== undefined && lines[screen.cursorRow()] === withCursor
  const typed = shell + collapseSpaces(textIn(row, hasCursor ? screen.cursorColumn() : undefined))
  return { typed, typedRows: typed === '' ? 0 : 1, suggestion: '' }
}

/** Behind the prompt's column. What stands before the cursor was typed, though GNU screen may draw all of it dim. */
function textIn(row: ScreenLine, cursor?: number): string {
  const shown = (cells: Cell[]) => cells.map(({ text }) => (isEmpty(text) ? ' ' : text)).join('')
  const further = row.cells(Math.max(1, cursor ?? 1)).map(cell => (cell.dim ? { ...cell, text: ' ' } : cell))
  const behind = shown(further)
  if (cursor === undefined) return behind
  return shown(row.cells(1, cursor)) + behind.replace(LEFT_OVER, '')
}

/** Codex shows the cursor in its composer. While something else has the keys, it is hidden or elsewhere. */
export function hasCursorInCodexComposer(screen: TerminalScreen): boolean {
  const lines = screen.shown()
  const row = rowWithCursor(screen, lines)
  if (row === undefined || holdsFirstMessage(screenRows(screen))) return false
  if (isInputBoxRule(lines[lines.indexOf(row) - 1]?.text() ?? '')) return true
  // Former versions draw no rules around it. Names and notes are written in such a row, too, above other keys.
  const below = lines.slice(screen.cursorRow() + 1).map(line => line.text())
  const keys = below.filter(row => !isBlank(row))
  // The cursor stands in the last row then.
  const isSearching = SEARCH.test(lines[screen.cursorRow()]!.text())
  return !isSearching && !isCodexAskHint(keys.at(-1) ?? '') && !endsInPanelKeys(keys)
}

/** At rest, the key sends a text as well. */
export function codexQueueKey(screen: TerminalScreen, title = ''): string | null | undefined {
  // A long text covers the keys.
  if (readCodexInput(screen)?.clipped) return undefined
  const rows = screenRows(screen)
  const works = stateInTitle(title) === 'working' || rows.some(isBusyRow)
  return (works && !isYetToWrite(rows)) || namesCodexKey(rows) ? QUEUE_KEY : null
}

/**
 * The row with the time stands there while it writes, too, since version 0.181.0. What is right above it tells. Of a long answer,
 * the message that it is for stays in the first row.
 */
function isYetToWrite(rows: readonly string[]): boolean {
  const last = paragraphsOf(rows.slice(1, Math.max(0, rows.findLastIndex(isBusyRow)))).at(-1) ?? []
  return last[0]?.startsWith(CODEX_PROMPT_GLYPH) === true || RUNS_COMMAND.test(last.at(-1) ?? '')
}

/** A command is one only at the very start, and so would be a path. */
export function codexPieces(text: string): TextPiece[] {
  return asPaste(withoutList(text.startsWith('/') && !isCommand(text) ? ` ${text}` : text))
}

/**
 * Codex lists the commands that begin with a word, and Enter takes the marked one. What can be none stays in the composer, with a
 * notice above it, and is lost from its queue (seen in 0.177.4).
 */
export function codexKeysBeforeEnter(screen: TerminalScreen, queues: boolean): readonly string[] {
  const lines = screen.shown()
  const row = rowWithCursor(screen, lines)
  const word = row && COMMAND.exec(row.text(TEXT_COLUMN).trimEnd())?.[0]
  if (!word) return []
  const above = lines.slice(0, lines.indexOf(row)).map(line => line.text())
  const last = paragraphsOf(above).at(-1) ?? []
  const isRefused = collapseSpaces(last.join(' ')).includes(`• Unrecognized command '${word}'`)
  const isMarked = last.some(row => row.startsWith(`${CODEX_PROMPT_GLYPH} ${word} `))
  const isOther = !isMarked && (queues || last.some(row => LISTED_COMMAND.test(row)))
  return isRefused || isOther ? MAKE_MESSAGE : []
}

function isCommand(text: string): boolean {
  const command = COMMAND.exec(text)
  if (!command) return false
  // One that is new stands alone, as most do.
  return text.trim() === command[0] || codexBuiltins().some(({ name }) => name === command[1])
}

/** The composer's first row, if the cursor stands in that or in a further one. */
function rowWithCursor(screen: TerminalScreen, lines: readonly ScreenLine[]): ScreenLine | undefined {
  if (screen.isCursorHidden()) return undefined
  const row = lines.findLast(
    (line, index) => index <= screen.cursorRow() && ![...line.text(0, 2)].every(isEmpty),
  )
  return row && [CODEX_PROMPT_GLYPH, SHELL_GLYPH].includes(row.text(0, 1)) ? row : undefined
}

const isEmpty = (character: string) => isBlank(character) || DRIFTING_DOT.test(character)
