/*
 * Passes requests to the person on to the `inbox` service, lists them and marks them as read. The
 * client and the calling session come from the request's own fields, not from its body.
 */
import type { ControlApiService } from '../control-api-service'
import { isOn, optionalString } from './fields'
import { type Route, route } from './route'

export function inboxRoutes({ inbox }: ControlApiService): Route[] {
  // `kind`, `text` and `url` go on as unknown values for `notifyInbox` to judge.
  return [
    route(
      'POST',
      '/v1/inbox',
      'Asks the person for something: `text`, and a `kind` (login, review, question or other). Also: `url`, `sessionId`.',
      ({ body: { kind, text, url, ...body }, client, caller }) =>
        inbox.notifyInbox({ kind, text, url, sessionId: optionalString(body, 'sessionId'), client, caller }),
    ),
    route(
      'GET',
      '/v1/inbox',
      'Lists what was asked of the person, the latest first. Query: `unread=1` for what they have not read.',
      ({ query }) => inbox.listInbox({ unreadOnly: isOn(query.get('unread')) }),
    ),
    route('POST', '/v1/inbox/:id/read', 'Marks a request as read that is no longer needed.', ({ params }) =>
      inbox.readInbox(params['id']!),
    ),
  ]
}
