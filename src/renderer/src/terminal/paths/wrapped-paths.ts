import type { IBuffer, Terminal } from '@xterm/xterm'
import { type CellEntry, isBlank, type RowReading, readRow, textOf } from './buffer-rows'

const MAX_STITCHED_ROWS = 24
/** A word that ends this close to the right edge may have been broken there. */
const EDGE_SLACK_COLUMNS = 6
const MIN_BROKEN_WORD_LENGTH = 20

/** These begin list items, tree lines and boxes, never the rest of a path. */
const NEVER_PATH_START = '•●⏺⎿…│├└┌┐┘┤'
/** These begin a list item when a blank follows. */
const BULLET_WITH_SPACE = '-*+>'
const LEADING_NOISE = /^[("'`[<{]+/
const TRAILING_NOISE = /[)"'`\]>}.,;:!?]+$/

const URL_START = /^[a-z][a-z\d+.-]*:\/\//i
const PATH_START = /(?:^|(?<=[=(:'"[<,]))(?:~|\.{1,2})?\//
const PATH_END = /[;)'",>]/

/** From the first selected cell to the one after the last, counted from 0. */
export interface Selection {
  start: { x: number; y: number }
  end: { x: number; y: number }
}

/** The paths that the selection may stand for, the likeliest first; null when there is nothing to go by. */
export function selectedPathCandidates(terminal: Terminal): string[] | null {
  const selection = terminal.getSelectionPosition()
  return selection ? resolvePathSelection(terminal.buffer.active, terminal.cols, selection) : null
}

/**
 * Agents break long paths themselves and go on behind an indent, so the terminal has no record that two rows belong
 * together. Selecting any part of such a path finds the whole.
 */
export function resolvePathSelection(
  buffer: IBuffer,
  columns: number,
  selection: Selection,
): string[] | null {
  const place = locate(buffer, columns, selection)
  if (!place) return null
  const { entries } = place
  const raw = textOf(entries.slice(place.from, place.to)).trim()
  if (raw === '') return null
  if (/\s/.test(raw)) return [raw]

  let { from, to } = place
  // The selection may begin or end with blanks that are no part of the word.
  while (isBlank(entries[from]!)) from++
  while (isBlank(entries[to - 1]!)) to--
  while (from > 0 && !isBlank(entries[from - 1]!)) from--
  while (to < entries.length && !isBlank(entries[to]!)) to++
  const run = textOf(entries.slice(from, to))

  const candidates: string[] = []
  pushUnique(candidates, extractPathShape(run))
  pushUnique(candidates, normalizeCandidate(run))
  pushUnique(candidates, raw)
  return candidates
}

/** What a selection over a broken path copies; null where the emulator's own copy serves. */
export function joinedPathForCopy(buffer: IBuffer, columns: number, selection: Selection): string | null {
  if (selection.start.y === selection.end.y) return null
  const place = locate(buffer, columns, selection)
  const text = place ? textOf(place.entries.slice(place.from, place.to)).trim() : ''
  return text === '' || /\s/.test(text) ? null : text
}

/** Whether a row goes on in the one below: wrapped by the terminal, or broken by an agent and indented. */
function continuesBelow(buffer: IBuffer, row: number, columns: number): 'wrap' | 'indent' | null {
  const below = buffer.getLine(row + 1)
  if (!below) return null
  if (below.isWrapped) return 'wrap'
  const upper = readRow(buffer, row)
  const lower = readRow(buffer, row + 1)
  if (!upper || !lower) return null
  const start = lower.entries.findIndex(entry => !isBlank(entry))
  if (start < 1 || !brokeAtEdge(upper, lower, columns)) return null
  const word = lastWord(upper.entries)
  if (!word.includes('/') || word.length < MIN_BROKEN_WORD_LENGTH) return null
  return startsListItem(lower.entries.slice(start)) ? null : 'indent'
}

function brokeAtEdge(upper: RowReading, lower: RowReading, columns: number): boolean {
  return (
    upper.painted >= columns - EDGE_SLACK_COLUMNS || upper.painted + firstWordCells(lower.entries) > columns
  )
}

function firstWordCells(entries: readonly CellEntry[]): number {
  const start = entries.findIndex(entry => !isBlank(entry))
  const blank = entries.findIndex((entry, index) => index > start && isBlank(entry))
  const last = blank < 0 ? entries.at(-1)! : entries[blank - 1]!
  return last.col - entries[start]!.col + 1
}

const lastWord = (entries: readonly CellEntry[]) => /\S*$/.exec(textOf(entries).trimEnd())![0]

function startsListItem(entries: readonly CellEntry[]): boolean {
  const text = textOf(entries)
  return (
    NEVER_PATH_START.includes(entries[0]!.ch) ||
    (BULLET_WITH_SPACE.includes(entries[0]!.ch) && /^.(?:\s|$)/.test(text)) ||
    /^\d+[.)](?:\s|$)/.test(text)
  )
}

/** The rows from one to another with all that they continue and that continues them, as one text. */
function stitch(buffer: IBuffer, fromRow: number, toRow: number, columns: number): CellEntry[] {
  let first = fromRow
  for (let steps = 0; steps < MAX_STITCHED_ROWS && first > 0; steps++) {
    if (!continuesBelow(buffer, first - 1, columns)) break
    first--
  }
  const end = first + MAX_STITCHED_ROWS + toRow - fromRow
  const stitched: CellEntry[] = []
  let before: 'wrap' | 'indent' | null = null
  for (let row = first; row < end; row++) {
    const reading = readRow(buffer, row)
    if (!reading) break
    const after = continuesBelow(buffer, row, columns)
    stitched.push(...withoutMargins(reading, before === 'indent', after === 'wrap'))
    if (!after) {
      if (row >= toRow) break
      stitched.push({ ch: '\n', row, col: reading.entries.length })
    }
    before = after
  }
  return stitched
}

function withoutMargins({ entries, painted }: RowReading, isIndented: boolean, isWrapped: boolean) {
  const start = isIndented ? entries.findIndex(entry => !isBlank(entry)) : 0
  // A blank in the last column of a wrapped row stands between two words.
  const end = entries.findLastIndex(({ ch, col }) => (isWrapped ? col < painted : ch !== ' '))
  return entries.slice(start, end + 1)
}

/** The rows around a selection, and which entries of them it covers. */
function locate(buffer: IBuffer, columns: number, { start, end }: Selection) {
  const endsAbove = end.x === 0 && end.y > start.y
  const lastRow = endsAbove ? end.y - 1 : end.y
  const entries = stitch(buffer, start.y, lastRow, columns)
  const from = indexOfPosition(entries, start.y, start.x)
  const to = indexOfPosition(entries, lastRow, endsAbove ? columns : end.x)
  return from < to ? { entries, from, to } : null
}

function indexOfPosition(entries: readonly CellEntry[], row: number, col: number): number {
  const index = entries.findIndex(entry => entry.row > row || (entry.row === row && entry.col >= col))
  return index < 0 ? entries.length : index
}

function extractPathShape(run: string): string | null {
  if (URL_START.test(run)) return null
  const start = PATH_START.exec(run)
  return start && normalizeCandidate(run.slice(start.index).split(PATH_END, 1)[0]!)
}

const normalizeCandidate = (text: string) => text.replace(LEADING_NOISE, '').replace(TRAILING_NOISE, '')

function pushUnique(candidates: string[], text: string | null): void {
  if (text && !candidates.includes(text)) candidates.push(text)
}
