/*
 * Finds the relatives of one session and turns their depths into indents for a phone. The listed
 * sessions are regrouped into workspaces, the session tree is worked out from these alone, and
 * each relative becomes a row.
 */
import type { SessionRelation } from '../../../shared/organisation/relations'
import { type RelatedSession, sessionTreeFor } from '../../../shared/organisation/session-tree'
import type { PhoneRelatedResponse, PhoneRelatedRow } from '../../../shared/phone/api'
import { findSession, type SessionEntry } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'

/** What is around a session among those that phones list, and itself, which they may not. */
export function relatedForPhone(
  relations: readonly SessionRelation[],
  listed: readonly SessionEntry[],
  all: readonly Workspace[],
  sessionId: string,
): PhoneRelatedResponse | null {
  const own = findSession(all, sessionId)
  if (!own) return null
  const isListed = listed.some(({ session }) => session.id === sessionId)
  // An unlisted session is added only for its own request, so other unlisted ones stay out of the
  // answer.
  const workspaces = workspacesOf(isListed ? listed : [...listed, own])
  const { ancestors, descendants, siblings, other } = sessionTreeFor(relations, sessionId, workspaces)
  // The farthest ancestor gets indent 0 and nearer ones more: depths 2 and 1 become indents 0 and
  // 1. Below, depth 1 becomes indent 0.
  const highest = Math.max(0, ...ancestors.map(({ depth }) => depth))
  return {
    name: own.session.name,
    below: descendants.map(entry => row(entry, entry.depth - 1)),
    above: ancestors.map(entry => row(entry, highest - entry.depth)),
    beside: siblings.map(entry => row(entry, 0)),
    also: other.map(entry => row(entry, 0)),
  }
}

/** The workspaces of the sessions, with these alone. */
function workspacesOf(entries: readonly SessionEntry[]): Workspace[] {
  const workspaces = new Map<string, Workspace>()
  for (const { workspace, session } of entries) {
    // The copy gets a new array, since pushing to the original one would change the workspace that
    // was passed in.
    const known = workspaces.get(workspace.id) ?? { ...workspace, sessions: [] }
    known.sessions.push(session)
    workspaces.set(workspace.id, known)
  }
  return [...workspaces.values()]
}

function row({ session, workspace, kind }: RelatedSession, indent: number): PhoneRelatedRow {
  const { id, name, role } = session
  return { id, name, workspaceName: workspace.name, kind, ...(role && { role }), indent }
}
