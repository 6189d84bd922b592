import type { TerminalScreen } from '../screen/terminal-screen'
import { CODEX_PROMPT_GLYPH } from './input'

/**
 * The latest message that a Codex shows of its conversation. Once an answer has moved it off the screen, its first row stays
 * at the upper edge, cut with "…".
 */
export function readCodexMessages(screen: TerminalScreen): string[] {
  const rows = screen.shown()
  // The composer has the same glyph, but not dim.
  const first = rows.findLastIndex(row => row.text(0, 1) === CODEX_PROMPT_GLYPH && row.cells()[0]?.dim)
  if (first < 0) return []
  const below = rows.slice(first + 1)
  const end = below.findIndex(row => row.text(0, 2).trim() !== '' || !row.cells()[0]?.hasBackground)
  const message = [rows[first]!, ...(end < 0 ? below : below.slice(0, end))]
  return [message.map(row => row.text(2).trimEnd()).join('\n')]
}
