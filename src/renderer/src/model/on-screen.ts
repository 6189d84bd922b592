import { findSession } from '../../../shared/records/lists'
import type { WindowModel } from './model'
import { isDocPaneId, sessionPaneIds } from './split/split-rules'

/** The active pane of the split, else the one session on screen. */
export function viewedPaneId({ splitLayout, activeSplitIndex, activeSessionId }: WindowModel): string | null {
  return splitLayout ? (splitLayout.sessionIds[activeSplitIndex] ?? null) : activeSessionId
}

/** The session that the header and the tab row act on; none while the active pane shows a document. */
export function viewedSessionId(model: WindowModel): string | null {
  const id = viewedPaneId(model)
  return id !== null && isDocPaneId(id) ? null : id
}

/** The workspace of that session; without one, the workspace that was chosen last. */
export function viewedWorkspaceId(model: WindowModel): string | null {
  const entry = findSession(model.workspaces, viewedSessionId(model))
  return entry?.workspace.id ?? model.activeWorkspaceId
}

/** The sessions that the person sees, from the first pane to the last. */
export function onScreenSessionIds({ splitLayout, activeSessionId }: WindowModel): readonly string[] {
  if (splitLayout) return sessionPaneIds(splitLayout.sessionIds)
  return activeSessionId === null ? NONE : [activeSessionId]
}

/** Changes with what is on screen. */
export const onScreenSessionKey = (model: WindowModel) => onScreenSessionIds(model).join()

/** Whether the session is on screen beside others. */
export function isInSplit(model: WindowModel, sessionId: string): boolean {
  return model.splitLayout?.sessionIds.includes(sessionId) ?? false
}

const NONE: readonly string[] = []
