import type { RequestAnswer, RequestOptions } from '../../../../tellwick/ingest/adapter'
import type { FeedbackRelayRequest, FeedbackRelayResponse } from '../../../shared/feedback/relay'

/** The service is reached through the main process, which knows the token. */
export const relayRequest = (
  url: string,
  { method, headers, body }: RequestOptions,
): FeedbackRelayRequest => ({
  url,
  method,
  headers,
  ...(body !== undefined && { body }),
})

/** As if the service itself had answered. Fails when it didn't. */
export function relayAnswer({ status, headers, body, error }: FeedbackRelayResponse): RequestAnswer {
  if (error) throw new Error(error)
  return {
    status,
    headers: { get: name => headers[name.toLowerCase()] ?? null },
    text: async () => body,
  }
}
