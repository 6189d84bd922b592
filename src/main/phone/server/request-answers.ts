/*
 * Takes an HTTP request from the host check to its answer, along one of three ways: documents, the
 * API, or the files of the page. For the API, access is decided first; `me` and pairing go on
 * without any, while the routes get only requests that have it, together with an owner, a check to
 * repeat after waits and a way to act once. Pairing trades a code for a device and hands its token
 * back as a cookie. What is thrown on the way ends in `handle`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { ChatPreferences } from '../../../shared/conversation/preferences'
import { PHONE_API, type PhoneMeResponse } from '../../../shared/phone/api'
import { PHONE_DOC_PREFIX } from '../../../shared/phone/documents'
import { textOf } from '../../disk/json-record'
import { type FullAccess, ownerKey, type PhoneAccess } from '../access/access'
import { hostAllowed, isLoopbackAddress, sameOrigin } from '../access/addresses'
import type { PhonePush } from '../alerts/phone-push'
import type { PhoneDevices } from '../devices/phone-devices'
import type { PhoneDocuments } from '../documents/phone-documents'
import type { PhoneRoutes } from '../routes/phone-routes'
import { type ActedRequests, isLate } from './acted-requests'
import { CutOff, failure, header, type Reply, readJson, send, TOO_LATE } from './exchange'
import type { PageFiles } from './page-files'
import { type PagePreferences, pagePreferences } from './page-preferences'
import { target } from './target'
import { COOKIE, isFromInternet, type Visitors } from './visitors'

/** 400 days: browsers keep no cookie for longer. */
const COOKIE_MAX_AGE = 34_560_000
/** Nobody guesses an id of this length. */
const MIN_PROOF_LENGTH = 16
/** Anybody may send one, so they must take no room, and say beforehand how long they are. */
const MAX_PAIRING_BYTES = 4096

export interface AnswerDependencies {
  routes: PhoneRoutes
  documents: PhoneDocuments
  /**
   * A function, as are the next two, so each `me` answer tells what holds at that moment and not
   * what held when the server was built.
   */
  chatPreferences(): ChatPreferences
  dockIsInstalled(): boolean
  /** Null while the Mac's window offers none. */
  feedback?: () => { appVersion: string; endpoint: string } | null
}

interface Needs extends AnswerDependencies {
  visitors: Visitors
  acted: ActedRequests
  devices: PhoneDevices
  push: PhonePush
  page: PageFiles
}

/** Answers everything that reaches the phone server by HTTP. */
export class RequestAnswers {
  constructor(private readonly deps: Needs) {}

  /**
   * The server calls this without waiting for it, so errors have to be dealt with here. Both
   * headers are set before anything else, so that refusals carry them too.
   */
  readonly handle = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    response.setHeader('X-Content-Type-Options', 'nosniff')
    response.setHeader('Referrer-Policy', 'no-referrer')
    try {
      await this.answer(request, response)
    } catch (error) {
      if (error instanceof CutOff) return void response.destroy()
      console.error('[phone] request failed:', error)
      // Once the headers are out, the status can't become 500 any more; all that is left is to end
      // the response.
      if (response.headersSent) response.end()
      else await send(response, failure(500, 'internal'))
    }
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { documents, page, visitors } = this.deps
    const { host } = request.headers
    if (!hostAllowed(host)) return send(response, failure(421, 'bad_host'))
    const { path } = target(request)
    if (path.startsWith(PHONE_DOC_PREFIX)) {
      // Only a path that is open now lets the connection in. `serve` is called either way and
      // gives the refusal itself, as neither the origin check nor the access check below is made
      // for documents.
      if (documents.isOpen(path)) visitors.strangers.letIn(request.socket)
      return documents.serve(path, request, response)
    }
    if (path.startsWith('/api/')) return this.answerApi(request, response)
    if (!isReading(request)) return send(response, failure(405, 'method'))
    // The page doesn't wait for Tailscale.
    visitors.recognise(request).catch(error => console.error('[phone] a visitor was not recognised:', error))
    return page.serve(path, response)
  }

  private async answerApi(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { visitors, routes, acted } = this.deps
    if (!isReading(request) && !sameOrigin(request.headers)) return send(response, failure(403, 'bad_origin'))
    // `prepare` does the waiting and hands back a function that decides. Calling it right after
    // the wait bases the decision on what holds now, not on what held before.
    const access = (await visitors.prepare(request))()
    const { path, query } = target(request)
    // This and pairing must stay above the check for access: a phone that isn't paired yet learns
    // here why it is kept out, and then sends its code.
    if (path === PHONE_API.me) return send(response, { status: 200, body: this.me(access) })
    if (path === PHONE_API.pair && request.method === 'POST') return send(response, await this.pair(request))
    if (access.level === 'none') {
      return send(response, failure(access.reason === 'pairing_required' ? 401 : 403, access.reason))
    }
    const owner = ownerKey(access)
    const stillAllowed = () => visitors.stillAllowed(access)
    const answer = await routes.answer({
      request,
      response,
      path,
      query,
      access,
      owner,
      stillAllowed,
      once: (asked, act, unknown) =>
        acted.once(owner, asked?.['requestId'], act, {
          refusal: () => (isLate(asked?.['until']) ? TOO_LATE : null),
          unknown: unknown && (() => unknown),
        }),
    })
    // The access is checked again on sending, since it may have ended while the route worked,
    // unless the route asks to be answered regardless. Without an answer nothing is sent here.
    if (answer) await send(response, answer.reply, answer.alwaysAnswers ? undefined : stillAllowed)
  }

  private me(access: PhoneAccess): PhoneMeResponse {
    if (access.level === 'none') return { access: 'none', reason: access.reason }
    const { chatPreferences, dockIsInstalled, feedback: ofMac } = this.deps
    const isDriving = access.role === 'drive'
    const publicKey = this.publicKey()
    // Only who may drive is offered feedback. A missing function and one that answers null both
    // leave the field out.
    const feedback = isDriving ? ofMac?.() : null
    return {
      access: 'full',
      role: access.role,
      via: access.via,
      ...whoIs(access),
      ...(publicKey && { push: { publicKey } }),
      ...(feedback && { feedback }),
      ...(pagePreferences(chatPreferences(), isDriving) satisfies PagePreferences),
      ...(dockIsInstalled() && { dock: true }),
    }
  }

  /** Null while the key file is damaged, which the settings tell. */
  private publicKey(): string | null {
    // A throw here would fail the whole `me` answer. With null only `push` is left out, and the
    // page still learns its access.
    try {
      return this.deps.push.publicKey()
    } catch {
      return null
    }
  }

  private async pair(request: IncomingMessage): Promise<Reply> {
    const { visitors, devices, acted } = this.deps
    const reject = (status: number, reason: string) => ({ status, body: { status: 'rejected', reason } })
    const isNear = isLoopbackAddress(request.socket.remoteAddress) && !isFromInternet(request)
    if (!isNear || !visitors.isOn()) return reject(403, 'disabled')
    // A missing length becomes NaN, which is not `<= 4096`, so such a body is never read, just
    // like one of 4097 bytes. `asked` is then null, and nothing from the body counts.
    const isShort = Number(request.headers['content-length']) <= MAX_PAIRING_BYTES
    const asked = isShort ? await readJson(request, MAX_PAIRING_BYTES) : null
    const { label, requestId } = asked ?? {}
    const code = textOf(asked?.['code'])
    // An id of 16 characters is taken as proof; one of 15 counts as none, as does anything that
    // isn't text.
    const proof = typeof requestId === 'string' && requestId.length >= MIN_PROOF_LENGTH ? requestId : null
    const from = await visitors.pairingFrom(request)
    // Reading the body and finding out where it came from both took time, and the phone server may
    // have been turned off meanwhile. From here on nothing waits until the reply is made.
    if (!visitors.isOn()) return reject(403, 'disabled')
    // The code was used up when its answer was lost. Who knows it and the phone's own id may have that answer again.
    const paired = acted.once(`pairing:${code}`, proof, () => devices.pair(code, label, from), {
      counts: result => 'token' in result,
    })
    if ('error' in paired) return reject(400, paired.error)
    // The answer may be a repeated one, for a device that was removed since. It must not get its
    // cookie again.
    if (!devices.has(paired.device.id)) return reject(400, 'no_code')
    const cookie = [
      `${COOKIE}=${paired.token}`,
      'Path=/',
      'HttpOnly',
      'SameSite=Strict',
      `Max-Age=${COOKIE_MAX_AGE}`,
    ]
    // Browsers may drop a `Secure` cookie that comes over plain HTTP, so it is marked so only when
    // the request was passed on from HTTPS.
    if (header(request, 'x-forwarded-proto') === 'https') cookie.push('Secure')
    return {
      status: 200,
      body: { status: 'paired', role: paired.device.role },
      headers: { 'Set-Cookie': cookie.join('; ') },
    }
  }
}

/**
 * This also decides which API requests skip the origin check, so a method that changes something
 * must not be added.
 */
const isReading = ({ method }: IncomingMessage) => method === 'GET' || method === 'HEAD'

const whoIs = (access: FullAccess) =>
  access.via === 'device' ? { deviceLabel: access.deviceLabel } : { login: access.login }
