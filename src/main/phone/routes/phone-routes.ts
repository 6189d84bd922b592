/*
 * Finds out who answers a phone's request, and applies the rules that the routes in its table
 * share. `PhoneRoutes.answer` goes to files, chats, feedback and then the table, which is put
 * together once from session and general routes; what nobody takes ends as not found. `follow`
 * checks role, body size and continued access before a table route acts, so those routes hold
 * little but their own work. Files, chats and feedback get the request without passing through
 * `follow`.
 */
import { PHONE_API, type PhoneUsageResponse } from '../../../shared/phone/api'
import { parseRecord } from '../../disk/json-record'
import { EventLoopTurns } from '../../event-loop-turns'
import type { PhonePush } from '../alerts/phone-push'
import type { PhoneDock } from '../dock/phone-dock'
import type { PhoneDocuments } from '../documents/phone-documents'
import type { PhoneFiles } from '../files/phone-files'
import type { PhoneMemos } from '../memo/phone-memo'
import { failure, MAX_JSON_BYTES, NOT_FOUND, REVOKED, type Reply, readBody } from '../server/exchange'
import type { PhoneRequest } from '../server/phone-request'
import { type ChatRouteDependencies, ChatRoutes } from './chat-routes'
import { answerFeedback, type PhoneFeedback } from './feedback-routes'
import { decodedSegment, ok, type Route, viewOnly } from './route'
import { type SessionRouteDependencies, sessionRoutes } from './session-routes'

/**
 * Eight times the 256 KiB that a route without `maxBytes` gets.
 */
const MAX_MEMO_BODY_BYTES = 2 * 1024 * 1024

export interface PhoneRouteDependencies extends ChatRouteDependencies, SessionRouteDependencies {
  push: PhonePush
  dock: PhoneDock
  usage(): Promise<PhoneUsageResponse>
  memos: PhoneMemos
  files: PhoneFiles
  documents: PhoneDocuments
  /** Missing as long as nobody can give feedback. */
  feedback?: PhoneFeedback | undefined
  /** How many phones want alerts may be another number now. */
  onPushChange(): void
}

/** Answers the phones that were let in. */
export class PhoneRoutes {
  /**
   * Searched from the front, and the first match answers, so a route placed earlier hides a later
   * one with the same method and path.
   */
  private readonly routes: readonly Route[]
  private readonly chats: ChatRoutes
  private readonly turns = new EventLoopTurns()

  constructor(private readonly deps: PhoneRouteDependencies) {
    this.routes = [...sessionRoutes(deps), ...generalRoutes(deps)]
    this.chats = new ChatRoutes(deps)
  }

  /** Null when the whole answer is already on its way. */
  async answer(asked: PhoneRequest): Promise<{ reply: Reply; alwaysAnswers?: true | undefined } | null> {
    // Comes before any lookup, so sessions and access are looked at as they are after the wait.
    await this.turns.next()
    const { files, feedback, sessions } = this.deps
    if (asked.path === PHONE_API.file || asked.path === PHONE_API.fileRaw) {
      const reply = await files.answer(asked)
      // Null is passed on as it is and must not fall through to the table, which would answer a
      // second time.
      return reply && { reply }
    }
    // The table knows this path only with POST. Without this check, another method would get a 404
    // instead of a 405.
    if (asked.path === PHONE_API.docOpen && asked.request.method !== 'POST') {
      return { reply: failure(405, 'method') }
    }
    const exists = (id: string) => sessions.find(id) !== null
    // Here null means "not my path", unlike with files above, so feedback is asked only after
    // chats have passed.
    const other = (await this.chats.answer(asked)) ?? (await answerFeedback(asked, feedback, exists))
    if (other) return { reply: other }
    for (const route of this.routes) {
      const sessionId = matchRoute(route, asked)
      // Must compare with null: a route without a session matches with an empty string, which is
      // falsy too.
      if (sessionId === null) continue
      return { reply: await this.follow(route, sessionId, asked), alwaysAnswers: route.alwaysAnswers }
    }
    return { reply: NOT_FOUND }
  }

  private async follow(route: Route, sessionId: string, asked: PhoneRequest): Promise<Reply> {
    const { request, access, stillAllowed, once } = asked
    const { method, drivesTo, maxBytes } = route
    // Refused before the body is read, so a device that only watches can't make this computer take
    // in a large one.
    if (drivesTo && access.role === 'watch') return viewOnly(drivesTo)
    // Reading goes past `once`: a repeated GET is simply answered afresh.
    if (method === 'GET') return route.answer({ ...asked, sessionId, body: null })
    const bytes = await readBody(request, maxBytes?.bytes ?? MAX_JSON_BYTES)
    // A phone can be disconnected while its body is still arriving. Routes marked `alwaysAnswers`
    // go on regardless.
    if (!route.alwaysAnswers && !stillAllowed()) return REVOKED
    // Without words of its own for this, a route gets null for a body that is too long, as for one
    // that is no JSON. Renaming, for example, then answers 400 with `empty_name`.
    if (!bytes && maxBytes) return failure(413, 'too_large', maxBytes.message)
    const body = bytes && parseRecord(bytes.toString())
    // The route acts only inside `once`, which is given the body as well. The checks above stay
    // outside, so they are made for a repeated request too.
    return once(body, () => route.answer({ ...asked, sessionId, body }))
  }
}

/** The session's id, empty for a route without one; null for another path or method. */
function matchRoute({ method, path, ofSession }: Route, asked: PhoneRequest): string | null {
  if (asked.request.method !== method) return null
  if (!ofSession) return asked.path === path ? '' : null
  // For path '/x', a request for '/x/a%20b' has the segment 'a%20b' and gives the id 'a b'.
  const segment = asked.path.startsWith(`${path}/`) ? asked.path.slice(path.length + 1) : ''
  // Slashes are looked for before decoding, so '%2F' can be part of an id while '/x/a/b' doesn't
  // match. A segment that can't be decoded, such as '%', gives an empty id and still matches; the
  // route then has to deal with a session of that id.
  return segment === '' || segment.includes('/') ? null : decodedSegment(segment)
}

function generalRoutes({
  push,
  dock,
  usage,
  memos,
  documents,
  onPushChange,
}: PhoneRouteDependencies): Route[] {
  return [
    {
      method: 'GET',
      path: PHONE_API.dock,
      answer: async () => {
        const list = await dock.read()
        return list ? ok(list) : failure(404, 'dock_not_installed')
      },
    },
    { method: 'GET', path: PHONE_API.usage, answer: async () => ok(await usage()) },
    {
      method: 'GET',
      path: PHONE_API.memo,
      ofSession: true,
      answer: ({ sessionId }) => memos.view(sessionId),
    },
    {
      method: 'POST',
      path: PHONE_API.memo,
      ofSession: true,
      drivesTo: 'write the memo',
      maxBytes: { bytes: MAX_MEMO_BODY_BYTES, message: 'The memo is too long to save from the phone.' },
      // Hands `stillAllowed` on, so that access can be asked about again during the save.
      answer: ({ sessionId, body, stillAllowed }) => memos.save(sessionId, body, stillAllowed),
    },
    {
      method: 'POST',
      path: PHONE_API.docOpen,
      // `documents.open` gets an empty object where the body is missing or no JSON object, so it
      // needn't expect null.
      answer: asked => documents.open(asked, asked.body ?? {}),
    },
    {
      method: 'POST',
      path: PHONE_API.pushSubscribe,
      answer: ({ body, owner }) => {
        // Returns before `onPushChange`, as a refused subscription changes no number.
        if (!push.subscribe(body?.['subscription'], owner)) return failure(400, 'bad_subscription')
        onPushChange()
        return ok({ status: 'subscribed' })
      },
    },
    {
      method: 'POST',
      path: PHONE_API.pushUnsubscribe,
      // Whoever wants no alerts any more gets none.
      alwaysAnswers: true,
      // The result of `unsubscribe` isn't looked at, so an endpoint nobody knows gets the same
      // answer, and asking twice does no harm.
      answer: ({ body }) => {
        push.unsubscribe(body?.['endpoint'])
        onPushChange()
        return ok({ status: 'unsubscribed' })
      },
    },
    { method: 'POST', path: PHONE_API.pushTest, answer: async () => ok(await push.test()) },
  ]
}
