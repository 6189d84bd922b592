import type { Emulator } from '../../../../shared/emulator/emulator'

/** Rows that somebody reads, to be found again when the terminal was filled anew. */
export interface ReadRows {
  first: number
  texts: readonly string[]
}

const rowText = ({ buffer }: Emulator, row: number) =>
  buffer.active.getLine(row)?.translateToString(true) ?? ''

export const readRows = (emulator: Emulator, first: number): ReadRows => ({
  first,
  texts: Array.from({ length: emulator.rows }, (_, index) => rowText(emulator, first + index)),
})

/** Where most of them stand now; of equal places, that nearest to where they stood. */
export function findRows({ first, texts }: ReadRows, emulator: Emulator): number {
  const { length } = emulator.buffer.active
  const now = Array.from({ length }, (_, row) => rowText(emulator, row))
  const written = texts.flatMap((text, index) => (text === '' ? [] : [{ text, index }]))
  let best = { row: first, count: 0 }
  for (let distance = 0; distance < Math.max(length, first) && best.count < written.length; distance++) {
    for (const row of [first - distance, first + distance]) {
      const { length: count } = written.filter(({ text, index }) => now[row + index] === text)
      if (count > best.count) best = { row, count }
    }
  }
  return best.row
}
