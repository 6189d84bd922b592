import type { IncomingMessage, ServerResponse } from 'node:http'
import type { FullAccess } from '../access/access'

/** One request of a phone that was let in. */
export interface PhoneRequest {
  request: IncomingMessage
  response: ServerResponse
  /** As it was sent. */
  path: string
  query: URLSearchParams
  access: FullAccess
  /** Who asks, for what outlasts the request. */
  owner: string
  /** To be asked again after each wait. */
  stillAllowed(): boolean
  /** Does something once, however often it is asked for under one id. */
  once<Answer>(requestId: unknown, act: () => Answer): Answer
}
