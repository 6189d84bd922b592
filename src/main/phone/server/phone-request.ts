import type { IncomingMessage, ServerResponse } from 'node:http'
import type { JsonRecord } from '../../disk/json-record'
import type { FullAccess } from '../access/access'
import type { Reply } from './exchange'

type Answer = Reply | Promise<Reply>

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
  /**
   * Does something once, however often it is asked for under the `requestId` in what was asked, and not after its `until`.
   * With `unknown`, not even when Orvane was started anew meanwhile: who asks then gets that.
   */
  once(asked: JsonRecord | null, act: () => Answer, unknown?: Reply): Answer
}
