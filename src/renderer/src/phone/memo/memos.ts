import { PHONE_API } from '../../../../shared/phone/api'
import type { PhoneMemoSaved, PhoneMemoView } from '../../../../shared/phone/memo'
import { draftAt, draftOwners, writeDraft } from '../../ui/drafts'
import { askFor, forPolling, jsonPost, read, sessionPath } from '../requests/client'
import { AT_ONCE_MS, newRequestId, repeatUntilAnswered } from '../requests/repeating'
import { type KeptMemo, MemoSync } from './memo-sync'

const KIND = 'memo'
/** One that is opened again goes on where it was, also with what is on its way. */
const memos = new Map<string, MemoSync>()

export function memoOf(sessionId: string, canWrite: boolean): MemoSync {
  const known = memos.get(sessionId)
  if (known) return known
  const path = sessionPath(PHONE_API.memo, sessionId)
  const place = `${KIND}:${sessionId}`
  const memo = new MemoSync({
    canWrite,
    read: () => read<PhoneMemoView>(path, ['pages', 'hidden', 'revision'], forPolling()),
    save: (pages, revision, isLeaving) => saveMemo(path, { pages, revision }, isLeaving),
    kept: {
      read: () => draftAt(place) as KeptMemo | null,
      write: kept => writeDraft(place, kept),
    },
  })
  memos.set(sessionId, memo)
  return memo
}

/** What was written and couldn't be saved. Where somebody wrote on the Mac meanwhile, it waits until the memo is opened. */
export async function saveKeptMemos(): Promise<void> {
  await Promise.all(draftOwners(KIND).map(sessionId => memoOf(sessionId, true).save()))
}

/** Browsers let no more than this outlive its page, in bytes and with all else that is on its way. */
const KEEPALIVE_MAX_BYTES = 60_000

/** A page that is being left gets no answer, and may not wait for one. */
async function saveMemo(path: string, memo: object, isLeaving: boolean): Promise<PhoneMemoSaved> {
  const request = jsonPost({ ...memo, requestId: newRequestId() })
  const isSmall = new TextEncoder().encode(String(request.body)).length < KEEPALIVE_MAX_BYTES
  if (isLeaving && isSmall) {
    try {
      return await askFor<PhoneMemoSaved>(path, { ...request, keepalive: true })
    } catch (error) {
      if (!(error instanceof TypeError)) throw error
      // There was no room for it, or no connection.
    }
  }
  return repeatUntilAnswered(
    signal => askFor<PhoneMemoSaved>(path, { ...request, signal }),
    Date.now() + AT_ONCE_MS,
  )
}
