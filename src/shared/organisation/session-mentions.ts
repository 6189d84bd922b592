import type { SessionEntry } from '../records/lists'
import type { Workspace } from '../records/workspaces'
import { splitGraphemes } from '../text/graphemes'
import { wordSearch } from '../text/word-search'
import { type SessionRelation, sessionIndex, unlistedSessionIds } from './relations'
import { shortSessionLink } from './session-links'
import { sessionTreeFor } from './session-tree'

const MAX_SESSION_MENTIONS = 8
/** In characters as a person counts them. */
const MAX_MENTION_NAME_LENGTH = 60

/** A session that can be named in a message. */
export interface SessionMention {
  id: string
  name: string
  workspace: string
  /** Where it is seen from the session that the message goes to; missing when the two have no relation. */
  relation?: 'below' | 'beside' | 'above' | 'also'
}

interface MentionSearch {
  relations: readonly SessionRelation[]
  /** The session that the message goes to. */
  sessionId: string
  workspaces: readonly Workspace[]
  /** Recently viewed sessions, the latest first. */
  viewedIds?: readonly string[]
  query?: string
  limit?: number
}

/** Related sessions first, then those viewed recently, then all others. */
export function sessionMentionsFor({
  relations,
  sessionId,
  workspaces,
  viewedIds = [],
  query = '',
  limit = MAX_SESSION_MENTIONS,
}: MentionSearch): SessionMention[] {
  const index = sessionIndex(workspaces)
  const tree = sessionTreeFor(relations, sessionId, workspaces)
  const unlisted = unlistedSessionIds(relations, workspaces)
  const mentions = new Map<string, SessionMention>()
  const add = (entries: readonly SessionEntry[], relation?: SessionMention['relation']) => {
    for (const { session, workspace } of entries) {
      const { id, name } = session
      if (id === sessionId || unlisted.has(id) || mentions.has(id)) continue
      mentions.set(id, { id, name, workspace: workspace.name, ...(relation && { relation }) })
    }
  }
  add(tree.descendants, 'below')
  add(tree.siblings, 'beside')
  add(tree.ancestors, 'above')
  add(tree.other, 'also')
  add(viewedIds.flatMap(id => index.get(id) ?? []))
  add([...index.values()])

  const matches = wordSearch(query)
  return [...mentions.values()]
    .filter(({ name, workspace }) => matches(`${name} ${workspace}`))
    .slice(0, limit)
}

/** What stands in a message for a session: its name, and a link that holds the beginning of its id. */
export function sessionMentionText({ id, name }: Pick<SessionMention, 'id' | 'name'>): string {
  return `${shortMentionName(name)} (${shortSessionLink(id)})`
}

export function shortMentionName(name: string): string {
  const folded = name.replace(/\s+/g, ' ').trim() || 'session'
  const characters = splitGraphemes(folded)
  if (characters.length <= MAX_MENTION_NAME_LENGTH) return folded
  return `${characters
    .slice(0, MAX_MENTION_NAME_LENGTH - 1)
    .join('')
    .trimEnd()}…`
}

/** The sessions that can be related to one: all but itself and those that are. */
export function addableSessions(
  workspaces: readonly Workspace[],
  sessionId: string,
  relatedIds: ReadonlySet<string>,
  query: string,
): SessionEntry[] {
  const wanted = query.trim().toLowerCase()
  return [...sessionIndex(workspaces).values()].filter(
    ({ session, workspace }) =>
      session.id !== sessionId &&
      !relatedIds.has(session.id) &&
      [session.name, workspace.name].some(name => name.toLowerCase().includes(wanted)),
  )
}
