/*
 * Turns requests about health, sidebar folders, templates, loops and usage into calls on three
 * parts of the control service. The handlers keep no state: they take what they need from the path
 * or query and give back the service's answer as it is. Health calls no service and answers the
 * `version` handed in when the table was built.
 */
import type { ControlApiService } from '../control-api-service'
import { type Route, route } from './route'

export function generalRoutes(
  { listings, overviews, workspaces }: ControlApiService,
  version: string,
): Route[] {
  // An absent `query` becomes undefined, since `URLSearchParams.get` gives null.
  return [
    route('GET', '/v1/health', 'Says that Orvane is there, and its version.', () => ({
      ok: true,
      app: 'Orvane',
      version,
    })),
    route(
      'GET',
      '/v1/workspaces',
      'Lists the folders in the sidebar. Query: `query`, part of a name or path.',
      ({ query }) => listings.listWorkspaces(query.get('query') ?? undefined),
    ),
    route(
      'DELETE',
      '/v1/workspaces/:id',
      'Takes a folder off the sidebar that the API registered. It stays on disk.',
      ({ params }) => workspaces.unregisterWorkspace(params['id']!),
    ),
    route('GET', '/v1/templates', "Lists the person's own templates for new sessions.", () =>
      listings.listTemplates(),
    ),
    route('GET', '/v1/loops', 'Lists the projects of the Loop page.', () => overviews.listLoops()),
    route('GET', '/v1/usage', 'Says how much of the limits of Claude and Codex is used.', () =>
      overviews.getUsage(),
    ),
  ]
}
