/*
 * Lets clients list, make, rename and remove the folders of the all-sessions list through the
 * `folders` service. A name has to pass `requiredString` before the service is called, so a
 * request without one changes nothing.
 */
import type { ControlApiService } from '../control-api-service'
import { requiredString } from './fields'
import { createdIf, type Route, route } from './route'

export function sessionFolderRoutes({ folders }: ControlApiService): Route[] {
  return [
    route('GET', '/v1/session-folders', 'Lists the folders of the all-sessions list.', () => ({
      folders: folders.listSessionFolders(),
    })),
    route('POST', '/v1/session-folders', 'Makes a folder with a `name`, unless there is one.', ({ body }) => {
      // The answer's `created` decides the status: the first `New` gives 201, a second one 200
      // with the existing folder.
      const answer = folders.createSessionFolder(requiredString(body, 'name'))
      return createdIf(answer.created, answer)
    }),
    route(
      'POST',
      '/v1/session-folders/:folder/rename',
      'Gives the folder a new `name`.',
      ({ params, body }) => folders.renameSessionFolder(params['folder']!, requiredString(body, 'name')),
    ),
    route(
      'DELETE',
      '/v1/session-folders/:folder',
      'Removes the folder. Its sessions stay open.',
      ({ params }) => folders.deleteSessionFolder(params['folder']!),
    ),
  ]
}
