/** What blinks or turns before a row while an agent works, and space. */
const SIGNS = /^[\s\p{So}·•*]+/u
const DURATIONS = /\b\d+(?:\.\d+)?(?:ms|[smh])\b/g

/** What a row of a terminal says, whatever moves in it by itself. */
export const rowWords = (row: string): string =>
  row.replace(SIGNS, '').replace(DURATIONS, '').replace(/\s+/g, ' ').trim()

/** A number for each row that says something. Rows that say the same have the same one. */
export function screenMarks(rows: readonly string[]): number[] {
  const marks = rows.flatMap(row => {
    const words = rowWords(row)
    return words === '' ? [] : [hash(words)]
  })
  return [...new Set(marks)]
}

/** FNV-1a, 32 bits. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let index = 0; index < text.length; index++) {
    value = Math.imul(value ^ text.charCodeAt(index), 0x01000193)
  }
  return value >>> 0
}
