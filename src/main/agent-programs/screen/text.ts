export function isBlank(text: string): boolean {
  return text.trim() === ''
}

/** Turns every run of blanks into one space, none at the ends. */
export function collapseSpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** Drops the blank rows at the end; those above stay. */
export function trimTrailingBlank(rows: string[]): string[] {
  const last = rows.findLastIndex(row => !isBlank(row))
  return rows.slice(0, last + 1)
}

export function lastNonBlank(rows: readonly string[]): string | undefined {
  return rows.findLast(row => !isBlank(row))
}

/** What stands between blank rows, from top to bottom. */
export function paragraphsOf(rows: readonly string[]): string[][] {
  const paragraphs: string[][] = [[]]
  for (const row of rows) {
    if (!isBlank(row)) paragraphs.at(-1)!.push(row)
    else if (paragraphs.at(-1)!.length > 0) paragraphs.push([])
  }
  return paragraphs.filter(paragraph => paragraph.length > 0)
}
