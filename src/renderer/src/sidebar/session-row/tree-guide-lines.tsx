/*
 * Draws the lines that join a tree row to its neighbours, as `treeLines` measures them.
 */
import type { TreeGuide } from '../../../../shared/organisation/session-forest'
import styles from './tree-parts.module.css'
import { treeLines } from './tree-row'

interface TreeGuideLinesProps {
  depth: number
  hasToggle: boolean
  guide: TreeGuide
}

export function TreeGuideLines({ depth, hasToggle, guide }: TreeGuideLinesProps) {
  // A line without `bottom` is horizontal and gets a height of 1; the others are 1 wide by
  // default.
  return treeLines(depth, hasToggle, guide).map(({ left, top, bottom, width = 1 }) => (
    <span
      key={`${left} ${top} ${width}`}
      className={styles.line}
      style={{ left, top, bottom, width, height: bottom === undefined ? 1 : undefined }}
    />
  ))
}
