import type { IncomingMessage } from 'node:http'
import { Refusal } from '../../refusal'
import { isSameSecret } from '../../same-secret'

const CALLER_SESSION_PATTERN = /^[A-Za-z0-9_-]{1,64}$/
const MAX_CLIENT_LENGTH = 40

/**
 * Refuses whatever doesn't come from a program that was given the token. A page in a browser can reach this port too:
 * its origin gives it away, and so does its host when a name of its own was made to lead here.
 */
export function admit({ headers }: IncomingMessage, port: number | null, token: string): void {
  const hosts = port === null ? [] : [`127.0.0.1:${port}`, `localhost:${port}`]
  if (!hosts.includes(headers.host ?? '')) throw new Refusal('forbidden_host', 'Host not allowed')
  const { origin } = headers
  if (origin !== undefined && !hosts.some(host => origin === `http://${host}`)) {
    throw new Refusal('forbidden_origin', 'Origin not allowed')
  }
  const [, shown = ''] = /^Bearer\s+(.+)$/i.exec(headers.authorization ?? '') ?? []
  if (!isSameSecret(shown.trim(), token)) {
    throw new Refusal('unauthorized', 'Missing or wrong bearer token')
  }
}

/** The session that the request was sent from, if it says so. */
export function parseCaller(request: IncomingMessage): string | undefined {
  const caller = firstHeader(request, 'x-caller-session').trim()
  return CALLER_SESSION_PATTERN.test(caller) ? caller : undefined
}

/** What the client calls itself, as far as it can be shown. */
export function sanitizeClient(request: IncomingMessage, fallback: string): string {
  const name = firstHeader(request, 'x-client-name').replace(/[^A-Za-z0-9_ .@-]/g, '')
  return name.trim().slice(0, MAX_CLIENT_LENGTH) || fallback
}

function firstHeader(request: IncomingMessage, name: string): string {
  return request.headersDistinct[name]?.[0] ?? ''
}
