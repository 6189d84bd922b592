/*
 * Draws the count beside a folded row, such as “+3”, followed by a part for each state that the
 * summary reports. The screen statuses behind those parts are counted only if the options ask for
 * it.
 */
import { Fragment } from 'react'
import { useScreenStatusCounts, useScreenStatusOptions } from '../../model/pushed/screen-status'
import { summarizeBranch } from '../../session-parts/marks/status-words'
import styles from './tree-branch-count.module.css'

/**
 * Kept outside the component so that each render passes the same array.
 */
const NONE: readonly string[] = []
const NO_COUNTS = { waiting: 0, error: 0, done: 0, working: 0 }

interface TreeBranchCountProps {
  sessionId: string
  hiddenIds: readonly string[]
}

/** How many sessions are folded away under a row, and how many of them want something. */
export function TreeBranchCount({ sessionId, hiddenIds }: TreeBranchCountProps) {
  const { summarizeBranches } = useScreenStatusOptions()
  // A hook can't be skipped, so an empty list stands in when no summary is wanted.
  const counts = useScreenStatusCounts(summarizeBranches ? hiddenIds : NONE)
  // The number of hidden sessions is passed on even when the counts are off.
  const { parts, title, label } = summarizeBranch(hiddenIds.length, counts.enabled ? counts : NO_COUNTS)
  return (
    <span
      className={styles.branchCount}
      data-branch-count={sessionId}
      data-state={parts[0]?.state}
      role="img"
      title={title}
      aria-label={label}
    >
      +{hiddenIds.length}
      {parts.map(({ state, text }) => (
        <Fragment key={state}>
          {' · '}
          <span data-state={state}>{text}</span>
        </Fragment>
      ))}
    </span>
  )
}
