/*
 * Passes requests from pages on to the feedback service and adds the token that pages don't have.
 * A request has to pass the checks of address and method first; then the headers that a page may
 * not set are dropped and the relay's own are added. Refusals and network errors come back as an
 * answer with status 0, so the caller has one shape to handle.
 */
import type { FeedbackBuild, FeedbackRelayRequest, FeedbackRelayResponse } from '../../shared/feedback/relay'
import { FEEDBACK_RELAY_ORIGIN } from '../../shared/feedback/relay'

/**
 * The slash at the end keeps out a neighbour whose name merely begins the same.
 */
const INGEST_PATH_PREFIX = '/functions/v1/qz-tavrel-ingest/'
const ALLOWED_METHODS = ['GET', 'POST']
/** What a page can't know, or must not say of itself. */
const DROPPED_REQUEST_HEADERS = ['origin', 'host', 'cookie', 'referer', 'authorization']
/**
 * Covers the whole exchange, reading the body included.
 */
const RELAY_TIMEOUT_MS = 30_000

/** Sends the requests of the feedback kit to the service that takes reports, and to nobody else. */
export class FeedbackRelay {
  constructor(private readonly build: FeedbackBuild | undefined) {}

  isAllowedUrl(address: string): boolean {
    // The empty suffix needs a check of its own, since every host ends with an empty string. Text
    // that is no URL is sorted out here, as the constructor below would throw.
    if (!this.build?.token || !this.build.hostSuffix || !URL.canParse(address)) return false
    // Compares the parsed parts, not the text, so dots in the path are resolved and the host is in
    // lower case. A suffix .maker.test fits one.maker.test, but not maker.test.evil.test.
    const url = new URL(address)
    return (
      url.protocol === 'https:' &&
      url.hostname.endsWith(this.build.hostSuffix) &&
      url.pathname.startsWith(INGEST_PATH_PREFIX) &&
      url.username === '' &&
      url.password === ''
    )
  }

  async send({ url, method, headers = {}, body }: FeedbackRelayRequest): Promise<FeedbackRelayResponse> {
    if (!this.isAllowedUrl(url)) return failed('url not allowed')
    const verb = method.toUpperCase()
    if (!ALLOWED_METHODS.includes(verb)) return failed('method not allowed')
    // Names of headers ignore case, so "HOST" has to go like "host". A leftover "authorization"
    // would be joined with the relay's own.
    const passed = Object.entries(headers).filter(
      ([name]) => !DROPPED_REQUEST_HEADERS.includes(name.toLowerCase()),
    )
    try {
      const answer = await fetch(url, {
        method: verb,
        headers: {
          ...Object.fromEntries(passed),
          Origin: FEEDBACK_RELAY_ORIGIN,
          ...(this.isOfProject(url) && { Authorization: `Bearer ${this.build!.token}` }),
        },
        ...(verb === 'POST' && body !== undefined && { body }),
        // Another host may stand behind one.
        redirect: 'error',
        signal: AbortSignal.timeout(RELAY_TIMEOUT_MS),
      })
      return {
        status: answer.status,
        headers: Object.fromEntries(answer.headers),
        body: await answer.text(),
      }
    } catch (error) {
      // Also reached when the time runs out while the body is being read. The name, such as
      // TimeoutError, is enough for the page.
      return failed((error instanceof Error && error.name) || 'network error')
    }
  }

  /** Other projects of the service have tokens of their own. */
  private isOfProject(address: string): boolean {
    const { origin, pathname } = new URL(address)
    // The build is there, since the check of the address comes first and fails without one.
    const own = new URL(this.build!.endpoint)
    // Without its trailing slashes, an endpoint ending in /project covers /project and
    // /project/hints, but not /project2.
    const place = own.pathname.replace(/\/+$/, '')
    return origin === own.origin && (pathname === place || pathname.startsWith(`${place}/`))
  }
}

/**
 * No HTTP answer has status 0, so it can't be mistaken for one of the service.
 */
const failed = (error: string): FeedbackRelayResponse => ({ status: 0, headers: {}, body: '', error })
