/*
 * Files what sessions ask of the person in an inbox store and hands it back with readable names
 * and ISO times. A new request has its content checked, is then tied to a session that must exist,
 * and is stored last. Session and workspace names are looked up in the records whenever an answer
 * is made.
 */
import type { InboxRequest } from '../../../shared/organisation/inbox'
import { sessionIndex } from '../../../shared/organisation/relations'
import { checkInboxInput } from '../../organisation/inbox-input'
import type { InboxStore } from '../../organisation/inbox-store'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'

interface InboxRequestDescription extends Omit<InboxRequest, 'at' | 'createdAt' | 'readAt'> {
  /** Both empty once the session is gone. */
  sessionName: string
  workspaceName: string
  read: boolean
  at: string
  createdAt: string
  readAt: string | null
}

interface NotifyInput {
  kind?: unknown
  text?: unknown
  url?: unknown
  sessionId?: string | undefined
  client: string
  caller?: string | undefined
}

/** What sessions ask of the person. */
export class InboxRequests {
  constructor(private readonly deps: { records: SessionRecords; inbox: InboxStore }) {}

  /** Without a session of its own, the request is the caller's. */
  readonly notifyInbox = (input: NotifyInput): { request: InboxRequestDescription; created: boolean } => {
    const { records, inbox } = this.deps
    const checked = checkInboxInput(input)
    if (!checked.ok) throw new Refusal('bad_request', checked.message)
    // A blank sessionId trims to '' and falls back to the caller. A name that idOf cannot resolve
    // is kept as it stands, so that requireSession below refuses it instead of the request
    // silently going to the caller.
    const named = input.sessionId?.trim()
    const sessionId = named ? (records.idOf(named) ?? named) : input.caller
    if (!sessionId) {
      const message =
        'Say which session is asking: pass sessionId, or send X-Caller-Session (the ORVANE_SESSION_ID of the terminal you run in).'
      throw new Refusal('session_required', message)
    }
    records.requireSession(sessionId)
    // The store decides whether this is new: created is false when it answers with a request it
    // already had.
    const { request, created } = inbox.add({ ...checked.input, sessionId, client: input.client })
    return { request: this.describe(request), created }
  }

  readonly listInbox = ({ unreadOnly = false } = {}) => {
    const { records, inbox } = this.deps
    // Built once for the whole list; the default in describe would build it again for each
    // request.
    const sessions = sessionIndex(records.workspaces())
    return {
      unreadCount: inbox.unreadCount(),
      requests: inbox.list({ unreadOnly }).map(request => this.describe(request, sessions)),
    }
  }

  /** For a sender that no longer needs what it asked for. */
  readonly readInbox = (requestId: string): InboxRequestDescription => {
    const request = this.deps.inbox.markRead(requestId)
    if (request) return this.describe(request)
    throw new Refusal('not_found', `No inbox request with id ${requestId}.`)
  }

  /**
   * The three times are taken out of the rest, so their raw numbers are not spread into the
   * answer. A missing readAt is what marks a request as unread, hence the comparison with
   * undefined, under which a time of 0 still counts as read.
   */
  private describe(
    { at, createdAt, readAt, ...request }: InboxRequest,
    sessions = sessionIndex(this.deps.records.workspaces()),
  ): InboxRequestDescription {
    const entry = sessions.get(request.sessionId)
    return {
      ...request,
      sessionName: entry?.session.name ?? '',
      workspaceName: entry?.workspace.name ?? '',
      read: readAt !== undefined,
      at: new Date(at).toISOString(),
      createdAt: new Date(createdAt).toISOString(),
      readAt: readAt === undefined ? null : new Date(readAt).toISOString(),
    }
  }
}
