/*
 * Lists a workspace's sessions as rows that can be reordered, and passes a new order on to the
 * model together with the workspace's id. Each row has a RowBoundary of its own around it.
 */
import type { Workspace } from '../../../../shared/records/workspaces'
import { handleReorderSessions } from '../../model/edits/orders'
import { ReorderList } from '../../ui/rows/reorder-list'
import { RowBoundary } from '../row-boundary'
import { SessionItem } from '../session-row/session-item'

/** The sessions of one workspace, in the order that the person gives them. */
export function WorkspaceSessions({ workspace }: { workspace: Workspace }) {
  return (
    <ReorderList
      items={workspace.sessions}
      onReorder={sessions => handleReorderSessions(workspace.id, sessions)}
    >
      {session => (
        <RowBoundary of={session}>
          <SessionItem session={session} workspaceId={workspace.id} />
        </RowBoundary>
      )}
    </ReorderList>
  )
}
