/*
 * Connects the HTTP paths for checklists and their items with the checklist service. Each route
 * gives a method, a path, a description and a handler that takes what it needs from path, query
 * and body. Body fields are handed on as they were sent, while the status in the query is checked
 * here against its three words. Changes to a checklist or item answer with the checklist wrapped
 * in an object.
 */
import type { ControlApiService } from '../control-api-service'
import { optionalWord } from './fields'
import { createdIf, type Route, route } from './route'

export function checklistRoutes({ checklists }: ControlApiService): Route[] {
  // A name after a colon in a path is the key under which its value is found in params, so the two
  // must be changed together. Where items are added, `items` wins over `text`: a body with only
  // the text "Milk" passes on "Milk", and one with both passes on the items.
  return [
    route(
      'GET',
      '/v1/checklists',
      'Lists the open checklists. Query: `status` (open, done or all), `project`.',
      ({ query }) =>
        checklists.listChecklists({
          status: optionalWord(query.get('status'), 'status', ['open', 'done', 'all']),
          project: query.get('project') ?? undefined,
        }),
    ),
    route(
      'POST',
      '/v1/checklists',
      'Makes a checklist with a `title`, or adds to the open one of that title. Also: `items`, `due`, `project`.',
      async ({ body: { title, due, project, items }, client, caller }) => {
        // client and caller come from the request itself and not from its body, so fields of those
        // names in the body have no effect.
        const answer = await checklists.createChecklist({ title, due, project, items, client, caller })
        // The same answer is sent in both cases; the flag tells a new checklist from an open one
        // that was added to.
        return createdIf(answer.created, answer)
      },
    ),
    route('GET', '/v1/checklists/:checklist', 'Reads a checklist.', ({ params }) => ({
      checklist: checklists.getChecklist(params['checklist']!),
    })),
    route(
      'POST',
      '/v1/checklists/:checklist',
      'Changes the `title`, `due` or `project`. Null clears the last two.',
      async ({ params, body: { title, due, project } }) => ({
        checklist: await checklists.updateChecklist(params['checklist']!, { title, due, project }),
      }),
    ),
    route('DELETE', '/v1/checklists/:checklist', 'Removes a checklist.', ({ params }) =>
      checklists.removeChecklist(params['checklist']!),
    ),
    route(
      'POST',
      '/v1/checklists/:checklist/items',
      'Adds `items`, or one `text`, as far as the checklist lacks them.',
      ({ params, body: { items, text } }) =>
        checklists.addChecklistItems(params['checklist']!, items ?? text),
    ),
    route(
      'POST',
      '/v1/checklists/:checklist/items/:item',
      'Ticks an item with `done: true`, or changes its `text`.',
      ({ params, body: { text, done } }) => ({
        checklist: checklists.updateChecklistItem(params['checklist']!, params['item'], { text, done }),
      }),
    ),
    route('DELETE', '/v1/checklists/:checklist/items/:item', 'Removes an item.', ({ params }) => ({
      checklist: checklists.removeChecklistItem(params['checklist']!, params['item']),
    })),
  ]
}
