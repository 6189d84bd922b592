import type { DiffHunk, DiffLine } from '../../../../shared/source-control/review'

/** The picked lines by their keys, and the one that a range begins at. */
export interface Picks {
  keys: ReadonlySet<string>
  last: LinePlace | null
}

export interface LinePlace {
  hunk: number
  line: number
}

export const NO_PICKS: Picks = { keys: new Set(), last: null }

export const lineKey = ({ hunk, line }: LinePlace) => `${hunk}:${line}`

export function placeOfKey(key: string): LinePlace {
  const [hunk, line] = key.split(':').map(Number)
  return { hunk: hunk!, line: line! }
}

/** Picks a line or unpicks it; with Shift, picks all from the last one in the same hunk. */
export function toggleLine({ keys, last }: Picks, place: LinePlace, shift: boolean): Picks {
  const next = new Set(keys)
  if (shift && last?.hunk === place.hunk) {
    const [from, to] = [last.line, place.line].sort((one, other) => one - other)
    for (let line = from!; line <= to!; line++) next.add(lineKey({ hunk: place.hunk, line }))
    return { keys: next, last }
  }
  const key = lineKey(place)
  if (!next.delete(key)) next.add(key)
  return { keys: next, last: place }
}

/** In the order of the file, whatever order they were picked in. */
export const pickedLines = (hunks: readonly DiffHunk[], { keys }: Picks): DiffLine[] =>
  hunks.flatMap(({ lines }, hunk) => lines.filter((_, line) => keys.has(lineKey({ hunk, line }))))
