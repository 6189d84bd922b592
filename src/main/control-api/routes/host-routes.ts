/*
 * Maps requests about remote hosts onto the `hosts` service. A body is handed over whole, so it is
 * the service that judges its fields. Adding a host wraps the answer in `Created` to say that
 * something was made; the other routes give theirs back plain.
 */
import type { ControlApiService } from '../control-api-service'
import { Created, type Route, route } from './route'

export function hostRoutes({ hosts }: ControlApiService): Route[] {
  // `params['host']!` holds because `matchRoute` fills in every name of the template.
  return [
    route('GET', '/v1/hosts', 'Lists the remote hosts.', () => hosts.listRemoteHosts()),
    route(
      'POST',
      '/v1/hosts',
      'Adds a host: `name` and `target`. Also: `defaultCwd`, `enabled`, `claudeAccount`.',
      ({ body }) => new Created(hosts.addRemoteHost(body)),
    ),
    route('POST', '/v1/hosts/:host', 'Changes a host that the API added.', ({ params, body }) =>
      hosts.updateRemoteHost(params['host']!, body),
    ),
    route('DELETE', '/v1/hosts/:host', 'Removes a host that the API added.', ({ params }) =>
      hosts.removeRemoteHost(params['host']!),
    ),
    route('POST', '/v1/hosts/:host/check', 'Looks over ssh what a host has.', ({ params }) =>
      hosts.checkRemoteHost(params['host']!),
    ),
  ]
}
