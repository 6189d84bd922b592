import { fileMention, splitAppAttachments } from '../../../shared/conversation/file-mentions'
import type { TextPiece } from '../agent-program'
import { type InputBoxReading, opencodeComposerEnd } from '../screen/input-box'
import type { Cell, ScreenLine, TerminalScreen } from '../screen/terminal-screen'
import { collapseSpaces, isBlank } from '../screen/text'
import { asKeysOrPaste, withoutList } from '../text-pieces'

const OPENCODE_EMPTY_HINT = /^Ask anything(?:\.\.\.|…) ".*"$/
const PANEL_EDGE = '┃'
/** Names the composer's mode in place of agent and model: what is sent then is run. */
const SHELL_STATUS = /^\s*Shell\s*$/
/** Up to the column that stands beside the conversation. */
const BESIDE_STATUS = /^\s*┃\s*\S.*?\s{3,}(?=\S)/
/** A longer line would take seconds as keys. */
const LONGEST_TYPED = 200
/** Typed, accents and the like move to the end of the text (seen in 1.19.5). */
const HAS_LOOSE_SIGNS = /[\p{M}\p{Cf}]/u
/** Those that models take. */
const PICTURES = /^(?:png|jpe?g|gif|webp)$/
/** Begins a command to run, if it is typed. */
const SHELL_KEY = '!'

/** What it calls some of its commands, too. */
const ALIASES: Readonly<Record<string, string>> = {
  '/clear': '/new',
  '/continue': '/sessions',
  '/q': '/exit',
  '/quit': '/exit',
  '/resume': '/sessions',
  '/summarize': '/compact',
}

/** So many rows the composer has for a text even in a low terminal. Elsewhere, it takes up to a third of that. */
const LEAST_TALL = 6
/** A blank one above it, another one below it, and the status. */
const ROWS_AROUND_TEXT = 3

/** Where the composer stands among the rows shown. */
interface Composer {
  top: number
  /** The first row of the list that a word with a slash or an "@" opens above it; `top` without one. */
  listTop: number
  /** The row that closes it. */
  bottom: number
  /** Its first and last column, without the edge. */
  left: number
  right: number
}

/**
 * What OpenCode's composer holds, or null when none is on screen. Its last filled row names agent and model. In a wide
 * terminal, something else stands beside it.
 */
export function readOpencodeInput(screen: TerminalScreen): InputBoxReading | null {
  const lines = screen.shown()
  const composer = findComposer(lines)
  if (!composer) return null
  const { top, bottom, left, right } = composer
  const filled = lines.slice(top, bottom).filter(line => !isBlank(line.text(left, right)))
  const statusRow = filled.pop()
  const muted = statusRow ? mutedColors(statusRow.cells(left, right)) : new Set<number>()
  const typedRows = filled.map(line => typedText(line.cells(left, right), muted)).filter(text => text !== '')
  // Of a longer text, it shows the rows around the cursor.
  const mostRows = Math.max(LEAST_TALL, Math.floor(lines.length / 3))
  if (typedRows.length > 0 && bottom - top - ROWS_AROUND_TEXT >= mostRows) {
    return { typed: typedRows.join(' '), suggestion: '', clipped: true }
  }
  if (statusRow && SHELL_STATUS.test(statusRow.text(left, right))) typedRows.unshift(SHELL_KEY)
  return { typed: typedRows.join(' '), typedRows: typedRows.length, suggestion: '' }
}

/**
 * OpenCode always shows the cursor in its composer. When it stands elsewhere, a dialog has the keys. In a narrow terminal, the
 * column that somebody opens beside the conversation covers the end of the composer, which has them still.
 */
export function hasCursorInOpencodeComposer(screen: TerminalScreen): boolean {
  const composer = screen.isCursorHidden() ? null : findComposer(screen.shown())
  if (!composer) return false
  const [row, column] = [screen.cursorRow(), screen.cursorColumn()]
  return row >= composer.top && row < composer.bottom && column >= composer.left
}

export function opencodePieces(text: string): TextPiece[] {
  const piecesOf = (part: string) => asKeysOrPaste(part, HAS_LOOSE_SIGNS.test(part) ? 0 : LONGEST_TYPED)
  if (text.startsWith(SHELL_KEY)) return [{ text: SHELL_KEY, as: 'keys' }, ...piecesOf(text.slice(1))]
  return splitAppAttachments(text).flatMap(part => {
    if (typeof part === 'string') return piecesOf(withoutList(part))
    // Where there is no such file, the path stays between blanks, and is no command.
    if (PICTURES.test(part.extension)) return { text: ` ${part.path} `, as: 'picture' }
    return piecesOf(withoutList(fileMention(part.path)))
  })
}

/**
 * With a list open, Enter takes what is marked there: the first row after each letter, which is what looks most alike. Only a
 * command's own name is meant for that. A blank closes the list.
 */
export function opencodeKeysBeforeEnter(screen: TerminalScreen): readonly string[] {
  const lines = screen.shown()
  const composer = findComposer(lines)
  if (!composer || composer.listTop === composer.top) return []
  const typed = readOpencodeInput(screen)!.typed
  const marked = lines[composer.listTop]!.text(composer.left, composer.right - 1)
    .trim()
    .split(' ', 1)[0]
  return marked === typed || marked === ALIASES[typed] ? [] : [' ']
}

/**
 * The composer is a panel that a half-block row closes; notices and questions stand in panels without that row. In a theme
 * without a background, its status tells.
 */
function findComposer(lines: readonly ScreenLine[]): Composer | null {
  const end = opencodeComposerEnd(lines.map(line => line.text()))
  if (end < 0) return null
  const isClosed = lines[end]!.text().includes('╹')
  const bottom = isClosed ? end : end + 1
  const [edge, right] = isClosed ? closedEdges(lines[end]!.text()) : openEdges(lines, end)
  const hasEdge = (row: number, column: number) => lines[row]?.text(column, column + 1) === PANEL_EDGE
  let top = bottom
  while (hasEdge(top - 1, edge) && !hasEdge(top - 1, right - 1)) top--
  let listTop = top
  while (hasEdge(listTop - 1, edge) && hasEdge(listTop - 1, right - 1)) listTop--
  return top === bottom ? null : { top, listTop, bottom, left: edge + 1, right }
}

const closedEdges = (end: string) => [end.indexOf('╹'), end.lastIndexOf('▀') + 1] as const

/** The list above the composer has an edge on its right, too. Otherwise, what stands beside the status tells. */
function openEdges(lines: readonly ScreenLine[], statusRow: number): readonly [number, number] {
  const status = lines[statusRow]!.text()
  const edge = status.indexOf(PANEL_EDGE)
  for (let row = statusRow; lines[row]?.text(edge, edge + 1) === PANEL_EDGE; row--) {
    const right = lines[row]!.text().lastIndexOf(PANEL_EDGE)
    if (right > edge) return [edge, right + 1]
  }
  return [edge, BESIDE_STATUS.exec(status)?.[0].length ?? status.length]
}

/**
 * The colours of text that nobody typed: that of the dots in the status row. Empty when the names between the
 * dots have the same colour, since the theme then doesn't tell them apart.
 */
function mutedColors(statusRow: readonly Cell[]): Set<number> {
  const muted = new Set(statusRow.filter(cell => cell.text === '·').map(cell => cell.color))
  const plain = statusRow.find(cell => /[a-z]/i.test(cell.text))
  return plain && muted.has(plain.color) ? new Set() : muted
}

function typedText(cells: readonly Cell[], muted: ReadonlySet<number>): string {
  const isTyped = (cell: Cell) => !isBlank(cell.text) && !cell.dim && !muted.has(cell.color)
  const text = collapseSpaces(cells.map(cell => (isTyped(cell) ? cell.text : ' ')).join(''))
  if (!OPENCODE_EMPTY_HINT.test(text)) return text

  // A person can type the very words of the hint, in the colour that the row's padding has too.
  const isHint = muted.size === 0 || cells.find(isTyped)?.color !== cells[0]?.color
  return isHint ? '' : text
}
