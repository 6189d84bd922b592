import type { ScreenLine, TerminalScreen } from './terminal-screen'
import { trimTrailingBlank } from './text'

/** The rows shown, as every reader of whole rows takes them. */
export function screenRows(screen: TerminalScreen): string[] {
  return trimmedRows(screen.shown().map(line => line.shortText()))
}

/** The last lines of history and screen, one a terminal row. */
export function tailRows(screen: TerminalScreen, count: number): string[] {
  return trimmedRows(screen.lines().map(line => line.shortText())).slice(-count)
}

/** The last lines of history and screen as the program wrote them, wrapped rows joined. */
export function tailLines(screen: TerminalScreen, count: number): string[] {
  return trimmedRows(joinWrapped(screen.lines())).slice(-count)
}

/**
 * Joins each soft-wrapped row to the row above it. Rows that the program itself broke carry no mark and stay
 * apart.
 */
export function joinWrapped(lines: readonly ScreenLine[]): string[] {
  const joined: string[] = []
  for (const line of lines) {
    const last = joined.length - 1
    if (line.continuesAbove && last >= 0) joined[last] += line.text()
    else joined.push(line.text())
  }
  return joined
}

function trimmedRows(rows: string[]): string[] {
  return trimTrailingBlank(rows.map(row => row.trimEnd()))
}
