import {
  describeSessionLinkProblems,
  parseSessionLink,
  resolveSessionLink,
} from '../../../shared/organisation/session-links'
import { changeModel, readModel } from '../model/model'
import { handleSelect } from '../model/select-session'

export const SESSION_LINK_NOTICE_MS = 4000

let noticeTimer: ReturnType<typeof setTimeout> | undefined

/** Shows the sessions with these ids, or beginnings of ids. */
export function showSessions(refs: readonly string[]): void {
  const resolution = resolveSessionLink(
    refs.map(ref => ref.toLowerCase()),
    readModel().workspaces,
  )
  const [first, ...others] = resolution.sessions
  // They can't be shown side by side yet.
  const unshown = others.length > 0 && `Showing the first of ${resolution.sessions.length} sessions`
  showNotice([describeSessionLinkProblems(resolution), unshown].filter(Boolean).join(' · ') || null)
  if (first) handleSelect(first.workspace, first.session)
}

/** Opens a session link that was clicked; any other text does nothing. */
export function handleSessionLink(uri: string): void {
  const refs = parseSessionLink(uri)
  if (refs) showSessions(refs)
}

function showNotice(sessionLinkNotice: string | null): void {
  clearTimeout(noticeTimer)
  changeModel({ sessionLinkNotice })
  if (sessionLinkNotice !== null) {
    noticeTimer = setTimeout(() => changeModel({ sessionLinkNotice: null }), SESSION_LINK_NOTICE_MS)
  }
}
