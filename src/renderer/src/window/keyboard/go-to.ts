/*
 * Moves the person by one pane, session or workspace, forwards or backwards. Panes come from the
 * split layout, and writing `activeSplitIndex` makes the move. For sessions and workspaces the
 * step functions pick a target out of a freshly read model, and `chooseSession` shows it; when
 * they find none, nothing changes.
 */
import { withoutThreadSessions } from '../../../../shared/organisation/relations'
import { sidebarWorkspaceOrder } from '../../../../shared/organisation/sidebar-order'
import { findWorkspace } from '../../../../shared/records/lists'
import { sortedWorkspaces } from '../../model/display-order'
import { changeModel, readModel, type WindowModel } from '../../model/model'
import { onScreenSessionIds, viewedSessionId, viewedWorkspaceId } from '../../model/on-screen'
import { chooseSession } from '../../model/select-session'
import { focusSessionNow } from '../../model/session-view/input-focus'
import { isDocPaneId } from '../../model/split/split-rules'
import { stepThroughAllSessions } from '../../sidebar/all-sessions/visible-order'
import { type Direction, stepSession, stepWorkspace } from './steps'

/** Goes to the next pane of the split, around both ends, and takes the keyboard along. */
export function goToPane(direction: Direction): void {
  const { splitLayout, activeSplitIndex } = readModel()
  const ids = splitLayout?.sessionIds ?? []
  // With three panes, 2 + 1 wraps to 0, while 0 - 1 stays -1, which `at` reads as the last.
  // Without a split the remainder is NaN, which `at` takes as 0, so the empty list gives
  // undefined.
  const id = ids.at((activeSplitIndex + direction) % ids.length)
  if (id === undefined) return
  changeModel({ activeSplitIndex: ids.indexOf(id) })
  if (isDocPaneId(id)) focusPane(id)
  else focusSessionNow(id)
}

/** Its page gets the keys, if it shows one. */
function focusPane(id: string): void {
  const pane = document.querySelector<HTMLElement>(`[data-doc-pane="${CSS.escape(id)}"]`)
  // A framed page has its own document, so the frame itself must be focused for keys to reach it.
  const page = pane?.querySelector('iframe') ?? pane
  page?.focus()
}

export function goToSession(direction: Direction): void {
  // True means the step was already made there, so a second one here would skip a session.
  if (stepThroughAllSessions(direction)) return
  const model = readModel()
  // The one on screen may be of a kind that the sidebar doesn't show.
  const workspace =
    findWorkspace(navigationWorkspaces(model), viewedWorkspaceId(model)) ??
    findWorkspace(sortedWorkspaces(model), viewedWorkspaceId(model))
  const entry = stepSession(workspace, viewedSessionId(model), direction)
  if (entry) chooseSession(entry.workspace.id, entry.session.id)
}

export function goToWorkspace(direction: Direction): void {
  const model = readModel()
  // Workspaces without sessions are passed over, and the first session of the one reached is
  // shown.
  const entry = stepWorkspace(navigationWorkspaces(model), viewedWorkspaceId(model), direction)
  if (entry) chooseSession(entry.workspace.id, entry.session.id)
}

/** What the sidebar lists, in its order. */
function navigationWorkspaces(model: WindowModel) {
  const listed = sidebarWorkspaceOrder(sortedWorkspaces(model), model.folders, model.settings)
  const hidden = listed.flatMap(({ sessions }) => sessions.filter(session => session.hidden))
  return withoutThreadSessions(listed, new Set(hidden.map(session => session.id)), onScreenSessionIds(model))
}
