/*
 * Writes names, labels, memos and pins onto sessions through the session records. Renaming and
 * labelling answer with the new description and leave an unknown session to changeSession, whereas
 * memos and pins look first and answer false.
 */
import { applySessionLabels, type SessionLabelChange } from '../../../shared/records/labels'
import { cutName } from '../../new-sessions/names'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'
import type { Descriptions, SessionDescription } from '../sessions/descriptions'

/** What is written on a session. Changing it marks nothing. */
export class SessionEdits {
  constructor(private readonly deps: { records: SessionRecords; descriptions: Descriptions }) {}

  readonly renameSession = (sessionId: string, name: string): SessionDescription => {
    const { records, descriptions } = this.deps
    // Cleaned before the records are touched, so a bad name is refused without any change.
    const cleaned = requireName(name)
    return descriptions.session(
      records.changeSession(sessionId, session => {
        session.name = cleaned
      }),
    )
  }

  /** What is left out stays as it is. */
  readonly setSessionLabels = (sessionId: string, change: SessionLabelChange): SessionDescription => {
    const { records, descriptions } = this.deps
    return descriptions.session(
      records.changeSession(sessionId, session => applySessionLabels(session, change)),
    )
  }

  /** Replaces all pages. Answers false for an unknown session. */
  readonly setSessionMemo = (sessionId: string, [memo = '', ...more]: readonly string[]): boolean => {
    // ['one', 'two'] is stored as memo 'one' and memoPages ['two']. An empty list stores '' as the
    // memo.
    const { records } = this.deps
    if (!records.hasSession(sessionId)) return false
    records.changeSession(
      sessionId,
      session => {
        session.memo = memo
        // Without further pages the key is deleted, so pages of an earlier, longer memo do not
        // survive.
        if (more.length > 0) session.memoPages = more
        else delete session.memoPages
      },
      { memoWritten: true },
    )
    return true
  }

  /** Answers false for an unknown session. */
  readonly setSessionPinned = (sessionId: string, isPinned: boolean): boolean => {
    const { records } = this.deps
    if (!records.hasSession(sessionId)) return false
    records.changeSession(sessionId, session => {
      // An unpinned session has no isPinned key at all, rather than one set to false.
      if (isPinned) session.isPinned = true
      else delete session.isPinned
    })
    return true
  }
}

/** A name as it is kept. */
export function requireName(name: string): string {
  // Tested after cleaning, so a name of nothing but spaces or invisible characters is refused as
  // well.
  const cleaned = cutName(name)
  if (cleaned === '') throw new Refusal('bad_request', 'name must not be empty.')
  return cleaned
}
