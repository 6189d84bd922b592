/*
 * Finds the sessions related to one, asks window.api for a peek at each, and passes the finished
 * text to the caller's copy function.
 */
import { sessionTreeFor } from '../../../../shared/organisation/session-tree'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { readModel } from '../../model/model'
import { readSessionRelations } from '../../model/pushed/session-relations'
import type { ListNotices } from '../notices'
import { relatedForAgent } from './related-for-agent'

/** Copies which sessions belong to one, in words for an agent. */
export async function copyForAgent(session: TerminalSession, copy: ListNotices['copy']): Promise<void> {
  const tree = sessionTreeFor(readSessionRelations(), session.id, readModel().workspaces)
  const { descendants, ancestors, siblings, other } = tree
  const ids = [descendants, ancestors, siblings, other].flat().map(entry => entry.session.id)
  // With no related sessions the call is skipped. When it fails, the text is still copied, just
  // without what each session is doing.
  const peeks = ids.length === 0 ? [] : await window.api.peekSessions(ids).catch(() => [])
  copy(relatedForAgent(session, tree, new Map(peeks.map(peek => [peek.sessionId, peek]))), 'for agent')
}
