import type { CSSProperties, ReactNode } from 'react'
import { boardEmptyMessage } from '../../../shared/organisation/board'
import { Badge } from '../ui/marks/labels'
import styles from './board-page.module.css'

interface LanesProps {
  count: number
  /** The board is narrowed, which may be why it is empty. */
  filtered: boolean
  children: ReactNode
}

/** Cards side by side under their heads. They scroll together, in both directions. */
export function Lanes({ count, filtered, children }: LanesProps) {
  if (count === 0) return <p className={styles.empty}>{boardEmptyMessage(filtered)}</p>
  return (
    <div className={styles.scroller}>
      <div className={styles.lanes} style={{ '--lanes': count } as CSSProperties}>
        {children}
      </div>
    </div>
  )
}

export const Lane = ({ head, children }: { head: ReactNode; children: ReactNode }) => (
  <section className={styles.lane}>
    {head}
    <div className={styles.cards}>{children}</div>
  </section>
)

interface LaneTitleProps {
  title?: string
  icon?: ReactNode
  count: number
  children: ReactNode
}

/** The head of cards that no session leads. */
export const LaneTitle = ({ title, icon, count, children }: LaneTitleProps) => (
  <h2 className={styles.laneTitle} title={title}>
    {icon}
    <span className="truncate">{children}</span>
    <Badge>{count}</Badge>
  </h2>
)
