import type { IBuffer } from '@xterm/xterm'

/** One visible cell. The second half of a wide character has none. */
export interface CellEntry {
  /** A blank for a cell that was never written. */
  ch: string
  row: number
  col: number
}

export interface RowReading {
  entries: CellEntry[]
  /** The column after the last cell that was written; a written blank counts. */
  painted: number
}

export function readRow(buffer: IBuffer, row: number): RowReading | null {
  const line = buffer.getLine(row)
  if (!line) return null
  const entries: CellEntry[] = []
  let painted = 0
  const cell = buffer.getNullCell()
  for (let col = 0; col < line.length; col++) {
    line.getCell(col, cell)
    const width = cell.getWidth()
    if (width === 0) continue
    const ch = cell.getChars()
    if (ch !== '') painted = col + width
    entries.push({ ch: ch || ' ', row, col })
  }
  return { entries, painted }
}

export const isBlank = ({ ch }: CellEntry) => ch.trim() === ''

export const textOf = (entries: readonly CellEntry[]) => entries.map(({ ch }) => ch).join('')
