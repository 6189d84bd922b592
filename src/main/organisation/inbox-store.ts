import { randomUUID } from 'node:crypto'
import type { InboxRequest } from '../../shared/organisation/inbox'
import type { RecordStore } from '../records/store'
import type { InboxInput } from './inbox-input'
import { StoredList } from './stored-list'

export const INBOX_MAX_REQUESTS = 200
/** How long a request that was read is kept over restarts. */
export const INBOX_READ_RETENTION_MS = 7 * 24 * 60 * 60 * 1000

const isUnread = (request: InboxRequest) => request.readAt === undefined

/** What sessions ask of the person, the latest first. */
export class InboxStore {
  private readonly stored: StoredList<'inbox'>

  constructor(store: RecordStore, changed: (requests: InboxRequest[]) => void = () => {}) {
    this.stored = new StoredList(store, 'inbox', changed)
  }

  list({ unreadOnly = false } = {}): InboxRequest[] {
    const requests = this.stored.read().sort((a, b) => b.at - a.at)
    return unreadOnly ? requests.filter(isUnread) : requests
  }

  unreadCount(): number {
    return this.list({ unreadOnly: true }).length
  }

  /** Raising a request again while it is unread only brings it to the top. */
  add(
    input: InboxInput & Pick<InboxRequest, 'sessionId' | 'client'>,
    now = Date.now(),
  ): { request: InboxRequest; created: boolean } {
    const { sessionId, kind, text, url, client } = input
    const requests = this.list()
    const known = requests.find(
      request =>
        isUnread(request) &&
        request.sessionId === sessionId &&
        request.kind === kind &&
        request.text === text,
    )
    const link = url ? { url } : {}
    if (known) {
      const request = { ...known, ...link, at: now }
      this.stored.write([request, ...requests.filter(other => other !== known)])
      return { request, created: false }
    }
    const request = { id: randomUUID(), sessionId, kind, text, ...link, at: now, createdAt: now, client }
    this.stored.write(trimToCap([request, ...requests]))
    return { request, created: true }
  }

  /** Null for an unknown id. */
  markRead(id: string, now = Date.now()): InboxRequest | null {
    const requests = this.list()
    const request = requests.find(request => request.id === id)
    if (!request) return null
    if (isUnread(request)) {
      request.readAt = now
      this.stored.write(requests)
    }
    return request
  }

  /** Answers how many were unread. */
  markAllRead(now = Date.now()): number {
    const requests = this.list()
    const unread = requests.filter(isUnread)
    for (const request of unread) request.readAt = now
    if (unread.length > 0) this.stored.write(requests)
    return unread.length
  }

  /** Answers how many went. */
  clearRead(): number {
    return this.keep(isUnread)
  }

  forget(sessionId: string): void {
    this.keep(request => request.sessionId !== sessionId)
  }

  /** Drops the requests of sessions that no longer exist, and those that were read long ago. */
  prune(existing: ReadonlySet<string>, now = Date.now()): void {
    this.keep(
      ({ sessionId, readAt }) =>
        existing.has(sessionId) && (readAt === undefined || now - readAt <= INBOX_READ_RETENTION_MS),
    )
  }

  private keep(stays: (request: InboxRequest) => boolean): number {
    const requests = this.list()
    const kept = requests.filter(stays)
    if (kept.length < requests.length) this.stored.write(kept)
    return requests.length - kept.length
  }
}

/** Beyond the most that are kept, those that were read go first. Then nobody's question gives way to whoever asks most. */
function trimToCap(requests: readonly InboxRequest[]): InboxRequest[] {
  const kept = [...requests]
  while (kept.length > INBOX_MAX_REQUESTS) {
    const read = kept.findLastIndex(request => !isUnread(request))
    kept.splice(read < 0 ? oldestOfMost(kept) : read, 1)
  }
  return kept
}

/** The oldest request of the session that has most of them. */
function oldestOfMost(requests: readonly InboxRequest[]): number {
  const counts = new Map<string, number>()
  for (const { sessionId } of requests) counts.set(sessionId, (counts.get(sessionId) ?? 0) + 1)
  const most = Math.max(...counts.values())
  return requests.findLastIndex(({ sessionId }) => counts.get(sessionId) === most)
}
