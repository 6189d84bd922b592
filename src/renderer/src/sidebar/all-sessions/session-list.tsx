/*
 * Draws a flat run of session rows in the order the caller gives, each in its own RowBoundary and
 * without a drag handle.
 */
import type { SessionEntry } from '../../../../shared/records/lists'
import { RowBoundary } from '../row-boundary'
import { SessionItem } from '../session-row/session-item'
import styles from './all-sessions.module.css'

interface SidebarSessionListProps {
  entries: readonly SessionEntry[]
  /** Draws a line under the pinned ones. */
  dividePinned?: boolean
  canPick?: boolean
}

/** Sessions of any workspace, each with the name of its own. */
export function SidebarSessionList({ entries, dividePinned = false, canPick }: SidebarSessionListProps) {
  // Relies on the pinned entries coming first. Pinned, pinned, unpinned gives 2, so the line goes
  // above the third row. With none pinned it is 0, which draws no line, and -1 matches no row.
  const firstUnpinned = dividePinned ? entries.findIndex(({ session }) => !session.isPinned) : -1
  return entries.map(({ session, workspace }, index) => (
    <RowBoundary key={session.id} of={session}>
      {index === firstUnpinned && index > 0 && <hr className={styles.divider} />}
      <SessionItem
        session={session}
        workspaceId={workspace.id}
        workspaceLabel={workspace.name}
        canPick={canPick}
        hideDragHandle
      />
    </RowBoundary>
  ))
}
