import { type InputBoxReading, opencodeComposerEnd } from '../screen/input-box'
import type { Cell, ScreenLine, TerminalScreen } from '../screen/terminal-screen'
import { collapseSpaces, isBlank } from '../screen/text'

const OPENCODE_EMPTY_HINT = /^Ask anything(?:\.\.\.|…) ".*"$/
const PANEL_EDGE = '┃'

/**
 * What OpenCode's composer holds, or null when none is on screen. The composer is a panel that a half-block row
 * closes; notices and questions stand in panels without that row. Its last filled row names agent and model.
 */
export function readOpencodeInput(screen: TerminalScreen): InputBoxReading | null {
  const lines = screen.shown()
  const bottom = opencodeComposerEnd(lines.map(line => line.text()))
  if (bottom < 0) return null
  const edge = lines[bottom]!.text().indexOf('╹')
  let top = bottom
  while (top > 0 && lines[top - 1]!.text(edge, edge + 1) === PANEL_EDGE) top--
  if (top === bottom) return null

  const filled = lines.slice(top, bottom).filter(line => !isBlank(line.text(edge + 1)))
  const statusRow = filled.pop()
  const muted = statusRow ? mutedColors(statusRow.cells(edge + 1)) : new Set<number>()
  const typedRows = filled.map(line => typedText(line, edge + 1, muted)).filter(text => text !== '')
  return { typed: typedRows.join(' '), typedRows: typedRows.length, suggestion: '' }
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

function typedText(line: ScreenLine, fromColumn: number, muted: ReadonlySet<number>): string {
  const cells = line.cells(fromColumn)
  const isTyped = (cell: Cell) => !isBlank(cell.text) && !cell.dim && !muted.has(cell.color)
  const text = collapseSpaces(cells.map(cell => (isTyped(cell) ? cell.text : ' ')).join(''))
  if (!OPENCODE_EMPTY_HINT.test(text)) return text

  // A person can type the very words of the hint, in the colour that the row's padding has too.
  const isHint = muted.size === 0 || cells.find(isTyped)?.color !== cells[0]?.color
  return isHint ? '' : text
}
