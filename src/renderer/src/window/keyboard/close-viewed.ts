import { findSession } from '../../../../shared/records/lists'
import { handleCloseSession, handleEndFromPage } from '../../model/ending/end-sessions'
import { readModel, type WindowModel } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { hasJustCome } from '../../model/session-view/input-focus'
import { closePageTab } from '../../model/tabs/page-tabs'

/** Ends the session in view, or closes the page in front of it. */
export function closeViewedSession(): void {
  const model = readModel()
  const entry = findSession(model.workspaces, viewedSessionId(model))
  if (model.activePageId !== null) closePeekOrPage(model, model.activePageId)
  else if (entry && !hasJustCome(entry.session.id))
    void handleCloseSession(entry.workspace.id, entry.session.id)
}

/** A session that a page shows beside itself goes first. */
function closePeekOrPage({ pagePeeks, workspaces }: WindowModel, pageId: string): void {
  const peeked = findSession(workspaces, pagePeeks[pageId] ?? null)
  if (peeked) void handleEndFromPage(peeked.workspace.id, peeked.session.id)
  else closePageTab(pageId)
}
