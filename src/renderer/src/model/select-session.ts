import type { TerminalSession, Workspace } from '../../../shared/records/workspaces'
import { changeModel, readModel } from './model'
import { withStatusSeen } from './session-status'
import { focusSessionInput } from './session-view/input-focus'
import { guardLeave } from './split/doc-panes'
import { activatePane } from './split/split'
import { hidePageTab } from './tabs/page-tabs'

/** Shows a session: alone, or with a split in its pane or else in the active one. */
export function handleSelect(workspace: Pick<Workspace, 'id'>, session: Pick<TerminalSession, 'id'>): void {
  hidePageTab()
  changeModel(({ sessionStatuses }) => ({ sessionStatuses: withStatusSeen(sessionStatuses, session.id) }))
  const { splitLayout, activeSplitIndex } = readModel()
  if (!splitLayout) changeModel({ activeWorkspaceId: workspace.id, activeSessionId: session.id })
  else if (splitLayout.sessionIds.includes(session.id)) activatePane(session.id)
  else replacePane(splitLayout.sessionIds[activeSplitIndex]!, session.id)
}

function replacePane(paneId: string, sessionId: string): void {
  guardLeave([paneId], () =>
    changeModel(({ splitLayout }) => {
      // The pane may have been asked for a while.
      if (!splitLayout || splitLayout.sessionIds.includes(sessionId)) return {}
      const sessionIds = splitLayout.sessionIds.map(id => (id === paneId ? sessionId : id))
      return { splitLayout: { ...splitLayout, sessionIds } }
    }),
  )
}

/** Shows a session that the person chose, and gives it the keyboard. */
export function chooseSession(workspaceId: string, sessionId: string): void {
  handleSelect({ id: workspaceId }, { id: sessionId })
  focusSessionInput(sessionId)
}
