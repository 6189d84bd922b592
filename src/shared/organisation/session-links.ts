import type { SessionEntry } from '../records/lists'
import type { Workspace } from '../records/workspaces'

/** A session link names sessions by their ids or the beginnings of them: orvane://session/1c9f03aa,77b0de12 */
export const SESSION_LINK_PROTOCOL = 'orvane:'
export const SESSION_LINK_HOST = 'session'

/** The most sessions that one link opens, and the most panes of a split. */
export const MAX_LINKED_SESSIONS = 4

const MIN_REF_LENGTH = 8
const UUID_LENGTH = 36
export const REF_PATTERN = `[0-9a-fA-F][0-9a-fA-F-]{${MIN_REF_LENGTH - 1},${UUID_LENGTH - 1}}`
const REF_REGEX = new RegExp(`^${REF_PATTERN}$`)
/** Finds links in running text. */
export const SESSION_LINK_REGEX = new RegExp(
  `${SESSION_LINK_PROTOCOL}//${SESSION_LINK_HOST}/${REF_PATTERN}(?:,${REF_PATTERN})*(?![A-Za-z0-9-])`,
  'g',
)

export const sessionLink = (id: string) => `${SESSION_LINK_PROTOCOL}//${SESSION_LINK_HOST}/${id}`

/** For people and agents to read: the beginning of an id tells sessions apart. */
export const shortSessionLink = (id: string) => sessionLink(id.slice(0, MIN_REF_LENGTH))

const MIN_ID_QUERY_LENGTH = 4
const ID_QUERY_REGEX = /^[0-9a-f-]+$/

/** Host and path; whatever follows them counts for nothing. The scheme may be in any case, the host may not. */
const LINK_ADDRESS = new RegExp(`^${SESSION_LINK_PROTOCOL}//([^/?#]*)/([^?#]*)`, 'i')

/** The references in a link, in lower case and without repeats; null for any other text. */
export function parseSessionLink(text: string): string[] | null {
  const [, host, path] = LINK_ADDRESS.exec(text.trim()) ?? []
  if (host !== SESSION_LINK_HOST || !path) return null
  const parts = path.split(',').map(part => part.trim().toLowerCase())
  const refs = new Set(parts.filter(part => REF_REGEX.test(part)))
  return refs.size > 0 ? [...refs] : null
}

/** Takes the links out of running text, in order. */
export function splitSessionLinks(text: string): (string | { sessionLink: string })[] {
  const pieces: (string | { sessionLink: string })[] = []
  let end = 0
  for (const { 0: sessionLink, index } of text.matchAll(SESSION_LINK_REGEX)) {
    if (index > end) pieces.push(text.slice(end, index))
    pieces.push({ sessionLink })
    end = index + sessionLink.length
  }
  if (end < text.length) pieces.push(text.slice(end))
  return pieces
}

/** Whether a piece of inline code is a link and nothing else. */
export function codeIsSessionLink(code: string): boolean {
  const pieces = splitSessionLinks(code.trim())
  return pieces.length === 1 && typeof pieces[0] === 'object'
}

/** What someone typed into a search field, read as the beginning of a session id. */
export function sessionIdQuery(query: string): string | null {
  const text = query.trim().toLowerCase()
  const linked = parseSessionLink(text)
  if (linked) return linked[0]!
  return text.length >= MIN_ID_QUERY_LENGTH && ID_QUERY_REGEX.test(text) ? text : null
}

interface SessionLinkResolution {
  /** At most as many as a link opens, in the order of the references. */
  sessions: SessionEntry[]
  missing: string[]
  ambiguous: string[]
  /** How many more sessions were found than a link opens. */
  overflow: number
}

/** Finds the sessions behind references in lower case. */
export function resolveSessionLink(
  refs: readonly string[],
  workspaces: readonly Workspace[],
): SessionLinkResolution {
  const entries = workspaces.flatMap(workspace => workspace.sessions.map(session => ({ workspace, session })))
  const found = new Map<string, SessionEntry>()
  const missing: string[] = []
  const ambiguous: string[] = []
  for (const ref of refs) {
    const exact = entries.find(({ session }) => session.id.toLowerCase() === ref)
    const matches = exact
      ? [exact]
      : entries.filter(({ session }) => session.id.toLowerCase().startsWith(ref))
    if (matches.length === 0) missing.push(ref)
    else if (matches.length > 1) ambiguous.push(ref)
    else found.set(matches[0]!.session.id, matches[0]!)
  }
  return {
    sessions: [...found.values()].slice(0, MAX_LINKED_SESSIONS),
    missing,
    ambiguous,
    overflow: Math.max(0, found.size - MAX_LINKED_SESSIONS),
  }
}

/** One line for the person, or null when every reference was shown. */
export function describeSessionLinkProblems(resolution: SessionLinkResolution): string | null {
  const { missing, ambiguous, overflow } = resolution
  const problems = [
    missing.length > 0 && `Session not found: ${missing.join(', ')} (it may have been closed)`,
    ambiguous.length > 0 && `Matches more than one session: ${ambiguous.join(', ')} — use a longer id`,
    overflow > 0 &&
      `Showing the first ${MAX_LINKED_SESSIONS} sessions — split view holds ${MAX_LINKED_SESSIONS}`,
  ].filter(problem => problem !== false)
  return problems.length > 0 ? problems.join(' · ') : null
}
