import { findWorkspace } from '../../../../shared/records/lists'
import type { TerminalSession, Workspace } from '../../../../shared/records/workspaces'
import { sortedWorkspaces } from '../../model/display-order'
import { handleReorderSessions } from '../../model/edits/orders'
import { readModel } from '../../model/model'
import { ReorderList } from '../../ui/rows/reorder-list'
import { RowBoundary } from '../row-boundary'
import { SessionItem } from '../session-row/session-item'

/** The sessions of one workspace, in the order that the person gives them. */
export function WorkspaceSessions({ workspace }: { workspace: Workspace }) {
  return (
    <ReorderList items={workspace.sessions} onReorder={sessions => reorder(workspace.id, sessions)}>
      {session => (
        <RowBoundary of={session}>
          <SessionItem session={session} workspaceId={workspace.id} />
        </RowBoundary>
      )}
    </ReorderList>
  )
}

/** Sessions that the list doesn't show come last. */
function reorder(workspaceId: string, listed: readonly TerminalSession[]): void {
  const all = findWorkspace(sortedWorkspaces(readModel()), workspaceId)?.sessions ?? []
  const unlisted = all.filter(({ id }) => listed.every(session => session.id !== id))
  handleReorderSessions(workspaceId, [...listed, ...unlisted])
}
