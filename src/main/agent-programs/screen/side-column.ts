import type { Cell, ScreenLine, TerminalScreen } from './terminal-screen'

/** How OpenCode's panels begin, set in by a few columns. */
const EDGE = /^\s*┃/
const EDGE_COLUMNS = 4

/**
 * What an agent's screen says of the agent. When there is room, OpenCode draws a column beside the conversation, with the
 * folder, the costs and more in the very rows of its composer and its questions.
 */
export function withoutSideColumn(screen: TerminalScreen): TerminalScreen {
  const lines = screen.shown()
  const end = panelEnd(lines)
  if (end === null) return screen
  const shown = () => lines.map(line => new CutLine(line, end))
  return {
    shown,
    // A full-screen program has no history.
    lines: shown,
    textBeforeCursor: () => screen.textBeforeCursor(),
    textFromCursor: () => screen.textFromCursor(),
    cursorRow: () => screen.cursorRow(),
    cursorColumn: () => screen.cursorColumn(),
    isCursorHidden: () => screen.isCursorHidden(),
  }
}

/** The column behind the lowest panel, which tells by its background how far it goes. Null without a panel. */
function panelEnd(lines: readonly ScreenLine[]): number | null {
  const edges = lines.map(line => EDGE.exec(line.text(0, EDGE_COLUMNS))?.[0].length ?? 0)
  const bottom = edges.findLastIndex(edge => edge > 0)
  if (bottom < 0) return null
  let end = 0
  // Buttons and changed lines have backgrounds of their own, but not all rows have these.
  for (let row = bottom; row >= 0 && edges[row]! > 0; row--) {
    end = Math.max(end, lines[row]!.backgroundEnd(edges[row]!))
  }
  return end
}

class CutLine implements ScreenLine {
  constructor(
    private readonly line: ScreenLine,
    private readonly end: number,
  ) {}

  get continuesAbove(): boolean {
    return this.line.continuesAbove
  }

  text(fromColumn = 0, toColumn = this.end): string {
    return this.line.text(fromColumn, Math.min(toColumn, this.end))
  }

  shortText(): string {
    return this.text().trimEnd()
  }

  cells(fromColumn = 0, toColumn = this.end): Cell[] {
    return this.line.cells(fromColumn, Math.min(toColumn, this.end))
  }

  backgroundEnd(column: number): number {
    return Math.min(this.line.backgroundEnd(column), this.end)
  }
}
