/*
 * Answers two paths for phones: one gives the context of a terminal, the other has this computer
 * send a request. `answerFeedback` checks role, switch, method, size, continued access and content
 * in that order, and calls the `PhoneFeedback` it was given only after them. `parseRelayRequest`
 * turns the raw body into a `RelayRequest`, or null if a field has the wrong type.
 */
import type { FeedbackTerminalContext } from '../../../shared/feedback/terminal-context'
import { PHONE_API } from '../../../shared/phone/api'
import { COMPUTER_WORD } from '../../computer-word'
import { isRecord, parseRecord } from '../../disk/json-record'
import { failure, REVOKED_MESSAGE, type Reply, readBody } from '../server/exchange'
import type { PhoneRequest } from '../server/phone-request'
import { ok } from './route'

/**
 * The 413 answer below names this limit in words, so the two must change together.
 */
const MAX_BYTES = 15 * 1024 * 1024
const METHODS = ['GET', 'POST']

/** A request that the feedback button of a phone has this computer send. */
export interface RelayRequest {
  url: string
  method: string
  headers: Record<string, string>
  body?: string
}

export interface PhoneFeedback {
  /** Whether the desktop's window offers feedback, too. */
  enabled(): boolean
  isAllowedUrl(url: string): boolean
  relay(request: RelayRequest): Promise<object>
  terminalContext(sessionId: string | null): Promise<FeedbackTerminalContext>
}

/** Null for any other path. */
export async function answerFeedback(
  asked: PhoneRequest,
  feedback: PhoneFeedback | undefined,
  sessionExists: (id: string) => boolean,
): Promise<Reply | null> {
  const { request, path, query, access, stillAllowed, once } = asked
  if (path !== PHONE_API.feedbackTerminal && path !== PHONE_API.feedbackRelay) return null
  if (access.role === 'watch') return failure(403, 'view_only', 'This device can only watch.')
  // Covers missing feedback as well as feedback switched off, and is asked anew for each request.
  if (!feedback?.enabled())
    return failure(403, 'feedback_off', `Feedback mode is off on the ${COMPUTER_WORD}.`)
  if (path === PHONE_API.feedbackTerminal && request.method === 'GET') {
    const id = query.get('session')
    return ok(await feedback.terminalContext(id !== null && sessionExists(id) ? id : null))
  }
  // Reached by a POST to the terminal path as well as by a GET to the relay path.
  if (path !== PHONE_API.feedbackRelay || request.method !== 'POST') return failure(405, 'method')
  const body = await readBody(request, MAX_BYTES)
  if (!body) return failure(413, 'too_large', 'A report is limited to 15 MB.')
  // Access can be lost while the body comes in, so it is asked about again before anything is
  // sent.
  if (!stillAllowed()) return failure(401, 'revoked', REVOKED_MESSAGE)
  const relayed = parseRelayRequest(body)
  if (!relayed) return failure(400, 'bad_request')
  const isAllowed = feedback.isAllowedUrl(relayed.url) && METHODS.includes(relayed.method.toUpperCase())
  if (!isAllowed) return failure(400, 'not_allowed')
  // The request's id comes from the query, as `relayed` keeps only the four fields of a
  // `RelayRequest`.
  return once({ requestId: query.get('requestId') }, async () => ok(await feedback.relay(relayed)))
}

function parseRelayRequest(bytes: Buffer): RelayRequest | null {
  // A body that is no JSON object leaves every field undefined, and the check of `url` then
  // returns null.
  const { url, method, headers, body } = parseRecord(bytes.toString()) ?? {}
  if (typeof url !== 'string' || typeof method !== 'string') return null
  if (body !== undefined && typeof body !== 'string') return null
  // Headers that aren't text are left out, not refused: { a: 'b', c: 7 } becomes { a: 'b' }.
  const texts = Object.entries(isRecord(headers) ? headers : {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  return { url, method, headers: Object.fromEntries(texts), ...(body !== undefined && { body }) }
}
