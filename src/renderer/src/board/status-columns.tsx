/*
 * Draws the board as columns by state, each with an icon, its full count and a stack of cards cut
 * to a limit. The columns come ready-made with their ids; the one thing kept here is whether a
 * column has been expanded, and each column keeps that for itself.
 */
import { useState } from 'react'
import { STATUS_COLUMN_LIMIT, type StatusColumn, splitMore } from '../../../shared/organisation/board'
import type { BoardDisplay } from '../../../shared/organisation/board-display'
import type { BoardCards } from '../session-parts/card-model'
import { BoardStatusIcon } from '../session-parts/marks/board-status-icon'
import { Button } from '../ui/button'
import type { ShowSession } from './board-card'
import styles from './board-page.module.css'
import { CardStack } from './card-stack'
import { Lane, Lanes, LaneTitle } from './lanes'

interface StatusColumnsProps {
  columns: readonly StatusColumn[]
  cards: BoardCards
  display: BoardDisplay
  filtered: boolean
  onShow: ShowSession
}

/** A column for each thing that sessions need of the person. */
export function StatusColumns({ columns, filtered, ...props }: StatusColumnsProps) {
  // A count of 0 tells `Lanes` that there is nothing to see, even though the empty columns are
  // still passed. With one card anywhere, all columns count.
  const isEmpty = columns.every(({ ids }) => ids.length === 0)
  return (
    <Lanes count={isEmpty ? 0 : columns.length} filtered={filtered}>
      {columns.map(column => (
        <Column key={column.key} column={column} {...props} />
      ))}
    </Lanes>
  )
}

interface ColumnProps extends Pick<StatusColumnsProps, 'cards' | 'display' | 'onShow'> {
  column: StatusColumn
}

function Column({ column: { title, states, ids }, ...props }: ColumnProps) {
  // Goes from false to true and not back, so the column stays whole until it is unmounted.
  const [isExpanded, setIsExpanded] = useState(false)
  const { shown, more } = splitMore(ids, STATUS_COLUMN_LIMIT, isExpanded)
  return (
    <Lane
      head={
        <LaneTitle icon={<BoardStatusIcon state={states[0]} />} count={ids.length}>
          {title}
        </LaneTitle>
      }
    >
      <CardStack placed={shown} {...props} />
      {more > 0 && (
        <Button kind="quiet" size="small" className={styles.more} onClick={() => setIsExpanded(true)}>
          +{more} more
        </Button>
      )}
    </Lane>
  )
}
