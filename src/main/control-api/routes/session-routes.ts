/*
 * Holds the routes of sessions: finding and opening them, working in them, and relating them to
 * each other. A handler turns the loose text and JSON of a request into typed options, calls one
 * service method and hands back its answer. Fields are checked while the options are put together,
 * so a wrong one throws before the service is called and nothing is half done. `client`, `caller`
 * and `signal` are passed on where the service needs to know who asks or when the client has left.
 */
import { LABEL_NAMES } from '../../../shared/records/labels'
import type { ControlApiService } from '../control-api-service'
import { checkLabel, checkLabels } from '../organising/check-labels'
import {
  InvalidParams,
  isOn,
  numberOrText,
  optionalBoolean,
  optionalString,
  optionalStrings,
  optionalWord,
  requiredLabels,
  requiredString,
} from './fields'
import { Created, createdIf, type Route, route } from './route'

/**
 * Builds the piece of help text for opening a session from the shared list, so the two can't drift
 * apart. Names `a` and `b` would give "`a`, `b`".
 */
const LABELS = LABEL_NAMES.map(name => `\`${name}\``).join(', ')

export function sessionRoutes(service: ControlApiService): Route[] {
  // The order of the three groups doesn't matter. Patterns are anchored at both ends and a named
  // part takes no slash, so `/v1/sessions/:id` doesn't match `/v1/sessions/x/turns`.
  return [...findingRoutes(service), ...workingRoutes(service), ...relatingRoutes(service)]
}

function findingRoutes(service: ControlApiService): Route[] {
  // `service` is kept whole beside its parts, because focusing, closing and releasing are called
  // through it.
  const { listings, work, descriptions, edits } = service
  // Closing a session puts `ok: true` in front of what `closeForClient` answers, as in `{ ok:
  // true, handedOver: 0 }`. The spread comes second, so a field of the same name in that answer
  // would win.
  return [
    route(
      'GET',
      '/v1/sessions',
      'Lists sessions: those in which an AI works, or all with `scope=all`. Query: `scope`, `role`, `tag`, `query`.',
      ({ query }) => {
        // Null and an empty text both mean no filter here, so `checkLabel` sees a role only when
        // there is something to check. `tag` and `query` differ: an empty one is passed on as it
        // is.
        const role = query.get('role')
        return listings.listSessions({
          scope: optionalWord(query.get('scope'), 'scope', ['ai', 'all']),
          role: role ? checkLabel('role', role) : undefined,
          tag: query.get('tag') ?? undefined,
          query: query.get('query') ?? undefined,
        })
      },
    ),
    route(
      'POST',
      '/v1/sessions',
      `Opens a session in \`path\` or \`workspaceId\`. Also: \`template\` or \`command\`, \`name\`, \`prompt\`, \`focus\`, ${LABELS}, \`folder\`, \`ephemeral\`, \`sessionFolder\`, \`host\`, \`remoteCwd\`.`,
      ({ body, client, caller, signal }) =>
        work.openSession({
          path: optionalString(body, 'path'),
          workspaceId: optionalString(body, 'workspaceId'),
          template: optionalString(body, 'template'),
          command: optionalString(body, 'command'),
          name: optionalString(body, 'name'),
          prompt: optionalString(body, 'prompt'),
          folder: optionalString(body, 'folder'),
          sessionFolder: optionalString(body, 'sessionFolder'),
          host: optionalString(body, 'host'),
          remoteCwd: optionalString(body, 'remoteCwd'),
          focus: optionalBoolean(body, 'focus'),
          ephemeral: optionalBoolean(body, 'ephemeral'),
          labels: checkLabels(body),
          client,
          caller,
          signal,
        }),
    ),
    route('GET', '/v1/sessions/:id', 'Describes a session.', ({ params }) =>
      descriptions.getSession(params['id']!),
    ),
    route('POST', '/v1/sessions/:id/focus', 'Shows the session in the main window.', ({ params, client }) =>
      service.focusSession(params['id']!, { client }),
    ),
    route('POST', '/v1/sessions/:id/rename', 'Gives the session a new `name`.', ({ params, body }) =>
      edits.renameSession(params['id']!, requiredString(body, 'name')),
    ),
    route(
      'POST',
      '/v1/sessions/:id/labels',
      'Sets the `role` (lead, work, talk, watch or null), the `tags`, or both.',
      ({ params, body }) => edits.setSessionLabels(params['id']!, requiredLabels(body)),
    ),
    route(
      'POST',
      '/v1/sessions/:id/release',
      'Hands the session to the person. It keeps running.',
      ({ params }) => service.aiControl.releaseSession(params['id']!),
    ),
    route(
      'DELETE',
      '/v1/sessions/:id',
      'Closes the session and ends what runs in it, unless the person has written a memo there. Query: `handTo`, a session that takes over its relations.',
      ({ params, query }) => ({
        ok: true,
        ...service.closeForClient(params['id']!, query.get('handTo') ?? undefined),
      }),
    ),
  ]
}

/**
 * Typing and waiting can take a while, so these two get the `signal` and can stop when the client
 * leaves. Reading the screen or the turns does without it.
 */
function workingRoutes({ conversations, screens, turns, work }: ControlApiService): Route[] {
  // Numbers go through `numberOrText`, since a query holds nothing but text and a body may hold
  // either: `lines=20` and `{ "lines": 20 }` are both taken. Forking awaits its result before
  // wrapping it, because `Created` has to hold the new session and not a promise. Its `scope` is
  // passed on as it came, for `forkSession` to judge.
  return [
    route(
      'POST',
      '/v1/sessions/:id/input',
      'Types `text` and sends it (not with `submit: false`), then presses `keys`. `force` types even into a question, behind a text that somebody has begun, or as a command where the agent has ended.',
      ({ params, body, client, caller, signal }) =>
        work.sendInput(params['id']!, {
          text: optionalString(body, 'text'),
          keys: optionalStrings(body, 'keys'),
          submit: optionalBoolean(body, 'submit'),
          force: optionalBoolean(body, 'force'),
          client,
          caller,
          signal,
        }),
    ),
    route(
      'POST',
      '/v1/sessions/:id/wait',
      'Answers the screen once the session has come to rest, or after `timeoutMs`. Also: `quietMs`, `lines`.',
      ({ params, body, client, signal }) =>
        screens.waitForIdle(params['id']!, {
          timeoutMs: numberOrText(body['timeoutMs'], 'timeoutMs'),
          quietMs: numberOrText(body['quietMs'], 'quietMs'),
          lines: numberOrText(body['lines'], 'lines'),
          client,
          signal,
        }),
    ),
    route(
      'GET',
      '/v1/sessions/:id/output',
      'Reads the screen, or with `mode=tail` also what has left it. Query: `mode`, `lines`.',
      ({ params, query, client }) =>
        screens.readOutput(params['id']!, {
          mode: optionalWord(query.get('mode'), 'mode', ['screen', 'tail']),
          lines: numberOrText(query.get('lines'), 'lines'),
          client,
        }),
    ),
    route(
      'GET',
      '/v1/sessions/:id/turns',
      "Reads the last turns of the agent's conversation, 40,000 characters at most. Query: `limit`; `full=1` for all of them.",
      ({ params, query, client }) =>
        turns.readTurns(params['id']!, {
          limit: numberOrText(query.get('limit'), 'limit'),
          full: isOn(query.get('full')),
          client,
        }),
    ),
    route(
      'GET',
      '/v1/sessions/:id/conversations',
      "Lists the conversations in the session's folder that it could be linked to.",
      ({ params }) => conversations.listAgentConversations(params['id']!),
    ),
    route(
      'POST',
      '/v1/sessions/:id/conversation',
      'Links the session to the conversation `id` of `agent`. `resume` types the command that resumes it, without Enter; `force` passes over a doubtful start time.',
      ({ params, body, client }) => {
        // A missing `id` goes on as an empty text, so the service gets a string either way and has
        // to decide about the empty one. An `id` of another kind is refused here.
        const input = {
          agent: optionalString(body, 'agent'),
          id: optionalString(body, 'id') ?? '',
          resume: optionalBoolean(body, 'resume'),
          force: optionalBoolean(body, 'force'),
        }
        return conversations.connectAgentConversation(params['id']!, input, client)
      },
    ),
    route(
      'POST',
      '/v1/sessions/:id/fork',
      'Continues the conversation in a new session. `scope` is whole or excerpt; also: `message`, `quote`, `turnIndex`.',
      async ({ params, body, client }) =>
        new Created(
          await work.forkSession(params['id']!, {
            scope: body['scope'],
            message: optionalString(body, 'message'),
            quote: optionalBoolean(body, 'quote'),
            turnIndex: numberOrText(body['turnIndex'], 'turnIndex'),
            client,
          }),
        ),
    ),
  ]
}

/**
 * Relations join two sessions; the folder of the all-sessions list is set for one. Both services
 * name the sessions by the ids in the path.
 */
function relatingRoutes({ relations, folders }: ControlApiService): Route[] {
  return [
    route('GET', '/v1/sessions/:id/relations', 'Lists the related sessions.', ({ params }) =>
      relations.sessionRelations(params['id']!),
    ),
    route(
      'POST',
      '/v1/sessions/:id/relations',
      'Puts the session `child` under this one.',
      ({ params, body }) => {
        // `child` is handed over as an unknown value, so `addRelation` has to cope with a missing
        // one or one that isn't text.
        const answer = relations.addRelation(params['id']!, body['child'])
        // A pair that is there already answers 200 and not 201, so a client may send the same
        // request again.
        return createdIf(answer.added, answer)
      },
    ),
    route(
      'DELETE',
      '/v1/sessions/:id/relations/:other',
      'Takes two sessions apart that the API related.',
      ({ params }) => relations.removeRelation(params['id']!, params['other']!),
    ),
    route(
      'POST',
      '/v1/sessions/:id/session-folder',
      'Puts the session into a `folder` of the all-sessions list, or into none with null.',
      ({ params, body: { folder } }) => {
        // Null and a missing `folder` must stay apart: null takes the session out of its folder,
        // while `{}` is refused below. Treating them alike would empty the folder setting of
        // whoever forgot the field.
        if (typeof folder === 'string' || folder === null) {
          return folders.moveSessionToFolder(params['id']!, folder)
        }
        throw new InvalidParams('folder must be a folder id or name, or null to take the session out.')
      },
    ),
  ]
}
