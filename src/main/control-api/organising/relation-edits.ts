/*
 * Lists, adds and removes the relations between sessions, where from is the parent and to the
 * child. Changes go through the store's own API methods, whose outcome says whether the pair is
 * closed to agents; such an outcome becomes a Conflict. Both changes end by listing the relations
 * of the session that was asked about, so the answer shows the state after the change.
 */
import { type SessionRelation, sessionIndex, wouldMakeLoop } from '../../../shared/organisation/relations'
import type { SessionRelations } from '../../organisation/session-relations'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'
import { Conflict } from '../conflict'

interface RelationList {
  sessionId: string
  relations: {
    /** The other session. */
    sessionId: string
    name: string
    workspaceName: string
    kind: SessionRelation['kind']
    /** Outgoing to the sessions below this one. */
    direction: 'outgoing' | 'incoming'
    at: string
  }[]
}

const REFUSALS = {
  removed_by_user: 'The user removed this pair by hand. Only they can add it back (Map tab › Related).',
  reply_thread:
    'This pair is a reply thread (a fork of a reply). Only the user can remove it (Map tab › Related).',
  added_by_user: 'The user added this pair by hand. Only they can remove it (Map tab › Related).',
}

/**
 * The codes are the store's outcomes under the same names, so an outcome can be passed straight
 * in.
 */
const refused = (code: keyof typeof REFUSALS) => new Conflict(code, REFUSALS[code])

/** Which sessions belong together. What the person decided about a pair stays. */
export class RelationEdits {
  constructor(private readonly deps: { records: SessionRecords; relations: SessionRelations }) {}

  readonly sessionRelations = (sessionId: string): RelationList => {
    const { records, relations } = this.deps
    records.requireSession(sessionId)
    const sessions = sessionIndex(records.workspaces())
    return {
      sessionId,
      relations: relations.list().flatMap(({ from, to, kind, at }) => {
        // Takes the other end of the pair. For a pair that does not involve this session it takes
        // from, and the next line drops that pair.
        const entry = sessions.get(from === sessionId ? to : from)
        // A pair whose other session is gone is left out of the list, not reported as an error.
        if (!entry || (from !== sessionId && to !== sessionId)) return []
        return {
          sessionId: entry.session.id,
          name: entry.session.name,
          workspaceName: entry.workspace.name,
          kind,
          direction: from === sessionId ? 'outgoing' : 'incoming',
          at: new Date(at).toISOString(),
        }
      }),
    }
  }

  /** Puts the child under the parent. The child comes from outside. */
  readonly addRelation = (parentId: string, childId: unknown): { added: boolean } & RelationList => {
    const { records, relations } = this.deps
    if (typeof childId !== 'string' || childId.trim() === '') {
      const message = 'Give child: the id of the session to put under this one.'
      throw new Refusal('bad_request', message)
    }
    // Must come before the pair is searched below: with equal ids, any relation of that session
    // would look like a match.
    if (childId === parentId) {
      throw new Refusal('bad_request', 'A session cannot be related to itself.')
    }
    for (const id of [parentId, childId]) records.requireSession(id)
    const shown = relations.list()
    // Either direction counts as related. With a above b, asking for a under b then answers added:
    // false instead of failing as a loop.
    const isRelated = shown.some(
      ({ from, to }) => [from, to].includes(parentId) && [from, to].includes(childId),
    )
    // With a above b and b above c, putting a under c is refused here, before anything is written.
    if (!isRelated && wouldMakeLoop(shown, parentId, childId, records.workspaces())) {
      const message = `${parentId} already sits below ${childId} in the tree; putting ${childId} under it would make a loop.`
      throw new Refusal('would_loop', message)
    }
    const outcome = relations.addFromApi(parentId, childId)
    if (outcome === 'removed_by_user') throw refused(outcome)
    return { added: outcome === 'added', ...this.sessionRelations(parentId) }
  }

  /** The other session may be gone already. */
  readonly removeRelation = (sessionId: string, otherId: string): { removed: boolean } & RelationList => {
    const { records, relations } = this.deps
    records.requireSession(sessionId)
    // A session paired with itself is answered as nothing removed, without asking the store. The
    // other id is not checked, so a relation to a closed session can still be deleted.
    const outcome = sessionId === otherId ? 'none' : relations.deleteFromApi(sessionId, otherId)
    if (outcome === 'reply_thread' || outcome === 'added_by_user') throw refused(outcome)
    return { removed: outcome === 'removed', ...this.sessionRelations(sessionId) }
  }
}
