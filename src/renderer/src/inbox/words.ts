/*
 * Puts the inbox's requests into short words: their age, the unread count, a link, and the session
 * they come from, with the reason when nobody there would read a reply.
 */
import { findSession } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import { formatAgo } from '../../../shared/text/ago'
import { isAgentSession } from '../model/session-view/agent-sessions'

export function formatInboxAge(at: number, now: number): string {
  const ago = formatAgo(at, now)
  return ago === 'now' ? 'just now' : ago
}

export const badgeText = (unread: number): string => (unread > 99 ? '99+' : String(unread))

/**
 * Counts the ellipsis: 47 characters are kept before it.
 */
const MAX_LINK_LENGTH = 48

/** An address without what nobody reads in it. */
export function shortLink(url: string): string {
  // `new URL` throws on text it cannot parse, so such text skips it and is only cut to length.
  const text = URL.canParse(url) ? placeOf(new URL(url)) : url
  return text.length > MAX_LINK_LENGTH ? `${text.slice(0, MAX_LINK_LENGTH - 1)}…` : text
}

/**
 * Query and hash are dropped for every scheme; only http and https lose the scheme as well.
 */
const placeOf = ({ protocol, host, pathname }: URL) =>
  `${/^https?:$/.test(protocol) ? '' : `${protocol}//`}${host}${pathname === '/' ? '' : pathname}`

interface Place {
  sessionName: string
  workspaceName?: string
  /** Why nobody would read a reply. */
  replyBlocked?: string
}

/** Where a request comes from. */
export function locate(workspaces: readonly Workspace[], sessionId: string): Place {
  const entry = findSession(workspaces, sessionId)
  if (!entry) return { sessionName: 'Closed session', replyBlocked: 'This session is closed' }
  return {
    sessionName: entry.session.name,
    workspaceName: entry.workspace.name,
    replyBlocked: isAgentSession(entry.session)
      ? undefined
      : 'No agent in this session to read a reply — answer in its terminal',
  }
}
