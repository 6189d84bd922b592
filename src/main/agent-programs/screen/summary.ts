import { inputBoxTop, rowsAboveOpenBox } from './input-box'
import { collapseSpaces } from './text'

/** One line that says what a terminal is about. */
export interface ScreenSummary {
  text: string
  /** The text is the agent's own recap of the conversation. */
  isRecap: boolean
}

const MAX_LAST_LINE_LENGTH = 200
const MAX_RECAP_LENGTH = 400

/** Rows of nothing but rules, tree lines, bullets and prompt glyphs. */
const NOTHING_TO_READ = /^[\s\u2500-\u257f\u2580-\u259f·•…⎿⏺❯>|]*$/
const RECAP_START = /^※\s*recap:\s*/
const RECAP_HINT = /\s*\(disable recaps in \/config\)$/

/** With an agent's input box on screen only its recap counts: the rows around the box say nothing lasting. */
export function screenSummary(rows: readonly string[]): ScreenSummary {
  const boxTop = inputBoxTop(rows)
  if (boxTop === null) return { text: lastMeaningfulLine(rowsAboveOpenBox(rows)), isRecap: false }
  const recap = recapOf(rows.slice(0, boxTop))
  return { text: recap, isRecap: recap !== '' }
}

/** The lowest row with something to read in it, or an empty text. */
function lastMeaningfulLine(rows: readonly string[]): string {
  const line = rows.findLast(row => !NOTHING_TO_READ.test(row))
  return cut(collapseSpaces(line ?? ''), MAX_LAST_LINE_LENGTH)
}

/** The latest recap that Claude Code printed, or an empty text. */
function recapOf(rows: readonly string[]): string {
  const start = rows.findLastIndex(row => RECAP_START.test(row.trim()))
  if (start < 0) return ''
  const parts = [rows[start]!.trim().replace(RECAP_START, '')]
  for (const row of rows.slice(start + 1)) {
    if (!/^\s+\S/.test(row)) break
    parts.push(row.trim())
  }
  const recap = collapseSpaces(parts.join(' ')).replace(RECAP_HINT, '').trim()
  return cut(recap, MAX_RECAP_LENGTH)
}

function cut(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text
  // A character outside the basic plane takes two units: never leave half of one.
  const kept = text.slice(0, maxLength - 1).replace(/[\ud800-\udbff]$/, '')
  return `${kept}…`
}
