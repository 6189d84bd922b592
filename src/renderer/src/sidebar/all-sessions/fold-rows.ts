/*
 * Turns the flat, depth-first rows of a session tree into the rows to draw, each with its fold
 * state and guide lines. Guides are worked out last, from the depths of the rows that are left.
 */
import { type ForestRow, type TreeGuide, treeGuidesFor } from '../../../../shared/organisation/session-forest'
import type { TreeBranch } from '../session-row/tree-row'

interface ShownTreeRow extends ForestRow {
  /** Null when nothing is below the row. */
  branch: TreeBranch | null
  guide: TreeGuide
}

/** Takes out what is folded away. The lines lead to the rows that are left. */
export function foldRows(
  rows: readonly ForestRow[],
  collapsed: ReadonlySet<string>,
  onToggle: (sessionId: string) => void,
): ShownTreeRow[] {
  const shown: Omit<ShownTreeRow, 'guide'>[] = []
  for (let place = 0; place < rows.length; ) {
    const row = rows[place]!
    const { id } = row.session
    // The branch ends at the next row that is no deeper. For depths 0, 1, 2, 1, 0 the second row
    // ends at index 3, so only index 2 is below it.
    const next = rows.findIndex(({ depth }, other) => other > place && depth <= row.depth)
    const below = rows.slice(place + 1, next < 0 ? undefined : next)
    const isFolded = below.length > 0 && collapsed.has(id)
    const hiddenIds = isFolded ? below.map(({ session }) => session.id) : undefined
    const branch = below.length > 0 && {
      collapsed: isFolded,
      hiddenCount: below.length,
      ...(hiddenIds && { hiddenIds }),
      onToggle: () => onToggle(id),
    }
    shown.push({ ...row, branch: branch || null })
    place += isFolded ? below.length + 1 : 1
  }
  const guides = treeGuidesFor(shown.map(({ depth }) => depth))
  return shown.map((row, index) => ({ ...row, guide: guides[index]! }))
}
