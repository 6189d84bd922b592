import type { TreeGuide } from '../../../../shared/organisation/session-forest'

/** A row of the tree of related sessions that has rows below it. */
export interface TreeBranch {
  collapsed: boolean
  /** How many rows are below it. */
  hiddenCount: number
  /** The sessions folded away. */
  hiddenIds?: readonly string[]
  onToggle(): void
}

const TREE_INDENT_PX = 10
const TREE_ROW_PAD_PX = 6
const TREE_SLOT_PX = 12
const TREE_CHEVRON_HALF_PX = 6
/** Lines reach into the gap below the row, to meet the next one's. */
const ROW_GAP_PX = 2

export const treeIndent = (depth: number) => TREE_ROW_PAD_PX + depth * TREE_INDENT_PX

export interface Line {
  left: number
  /** Offsets from the row's edges; a calculation may start from its middle. */
  top?: string
  bottom?: string
  width?: number
}

/** The lines of one tree row. `hasToggle` says whether there is a chevron for the line across to end at. */
export function treeLines(depth: number, hasToggle: boolean, guide: TreeGuide): Line[] {
  const xOf = (level: number) => treeIndent(level - 1) + TREE_SLOT_PX / 2
  const toNextRow = `${-ROW_GAP_PX}px`
  const lines: Line[] = guide.through.map(level => ({ left: xOf(level), top: '0px', bottom: toNextRow }))
  if (depth > 0) {
    const left = xOf(depth)
    const end = hasToggle ? treeIndent(depth) + 2 : treeIndent(depth) + TREE_SLOT_PX - 2
    lines.push({ left, top: '0px', bottom: guide.continues ? toNextRow : '50%' })
    lines.push({ left, top: '50%', width: end - left })
  }
  if (guide.opensDown) {
    lines.push({ left: xOf(depth + 1), top: `calc(50% + ${TREE_CHEVRON_HALF_PX}px)`, bottom: toNextRow })
  }
  return lines
}
