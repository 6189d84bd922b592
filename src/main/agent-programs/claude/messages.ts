import type { ScreenLine, TerminalScreen } from '../screen/terminal-screen'

const GLYPH = '❯'
/** A question may have moved a message up into the history. */
const ROWS = 300

/** The person's messages. Unlike the input box, which has the same glyph, they stand on a ground of their own. */
export function readClaudeMessages(screen: TerminalScreen): string[] {
  const rows = screen.lines().slice(-ROWS)
  const isOnGround = (row: ScreenLine) => row.cells(0, 1)[0]?.hasBackground ?? false
  return rows.flatMap((row, first) => {
    if (row.text(0, 1) !== GLYPH || !isOnGround(row)) return []
    const end = rows.findIndex((other, index) => index > first && !isOnGround(other))
    return rows
      .slice(first, end < 0 ? undefined : end)
      .map(row => row.text(2).trimEnd())
      .join('\n')
  })
}
