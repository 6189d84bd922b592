/*
 * Turns session references, given directly or taken from a clicked link, into what the window
 * shows. One match is chosen as the active session, several become a split, and none leaves the
 * view alone. Problems with the references appear as a notice that goes by itself.
 */
import {
  describeSessionLinkProblems,
  parseSessionLink,
  resolveSessionLink,
} from '../../../shared/organisation/session-links'
import { changeModel, readModel } from '../model/model'
import { chooseSession } from '../model/select-session'
import { focusSessionInput } from '../model/session-view/input-focus'
import { guardLeave } from '../model/split/doc-panes'
import { hidePageTab } from '../model/tabs/page-tabs'

const SESSION_LINK_NOTICE_MS = 4000

let noticeTimer: ReturnType<typeof setTimeout> | undefined

/** Shows the sessions with these ids, or beginnings of ids. */
export function showSessions(refs: readonly string[]): void {
  const resolution = resolveSessionLink(
    refs.map(ref => ref.toLowerCase()),
    readModel().workspaces,
  )
  // Runs even without problems: null then takes away the notice of an earlier link.
  showNotice(describeSessionLinkProblems(resolution))
  const [first, ...others] = resolution.sessions
  if (first && others.length > 0) showSideBySide(resolution.sessions.map(({ session }) => session.id))
  else if (first) chooseSession(first.workspace.id, first.session.id)
}

function showSideBySide(sessionIds: readonly string[]): void {
  guardLeave(readModel().splitLayout?.sessionIds ?? [], () => {
    hidePageTab()
    // The split takes the place of the single active session, and its first pane is the active
    // one.
    changeModel({ splitLayout: { sessionIds }, activeSplitIndex: 0, activeSessionId: null })
    focusSessionInput(sessionIds[0]!)
  })
}

/** Opens a session link that was clicked; any other text does nothing. */
export function handleSessionLink(uri: string): void {
  const refs = parseSessionLink(uri)
  if (refs) showSessions(refs)
}

function showNotice(sessionLinkNotice: string | null): void {
  // Otherwise the timer of an older notice would end a newer one early: one shown 3 s later would
  // last only 1 s.
  clearTimeout(noticeTimer)
  changeModel({ sessionLinkNotice })
  if (sessionLinkNotice !== null) {
    noticeTimer = setTimeout(() => changeModel({ sessionLinkNotice: null }), SESSION_LINK_NOTICE_MS)
  }
}
