import type { InputBoxReading } from '../screen/input-box'
import type { TerminalScreen } from '../screen/terminal-screen'
import { collapseSpaces, isBlank } from '../screen/text'

export const CODEX_PROMPT_GLYPH = '›'

/**
 * What Codex's composer holds, or null when it shows none. Only its first row is read, enough to tell a used
 * composer from an empty one: Codex prints key hints and its status in the rows below.
 */
export function readCodexInput(screen: TerminalScreen): InputBoxReading | null {
  // Earlier prompts of the conversation have the same glyph, but dim.
  const row = screen.shown().findLast(line => line.text(0, 1) === CODEX_PROMPT_GLYPH && !line.cells()[0]?.dim)
  if (!row) return null

  const text = row.cells(1).map(cell => (cell.dim || isBlank(cell.text) ? ' ' : cell.text))
  const typed = collapseSpaces(text.join(''))
  return { typed, typedRows: typed === '' ? 0 : 1, suggestion: '' }
}
