/*
 * Turns HTTP requests into replies. handle wraps answer, so that whatever is thrown while
 * admitting, reading or working becomes a reply too. After admission, /mcp goes to the MCP handler
 * and other paths to the first route that matches. Both ways read the body first, then wait on the
 * shared turns, and hand on a signal that fires when the client leaves early.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { Strangers } from '../../../platform/strangers'
import { isRecord } from '../../disk/json-record'
import { EventLoopTurns } from '../../event-loop-turns'
import { Refusal } from '../../refusal'
import { handleMcpBody } from '../mcp/handle-mcp-body'
import { Created, matchRoute, type Route } from '../routes/route'
import { buildRoutes, type RouteServices } from '../routes/routes'
import { admit, parseCaller, sanitizeClient } from './admission'
import { leaveSignal, type Reply, readBody, refusal, send, showingLife } from './exchange'
import type { ControlApiToken } from './token'

/** Admits requests, and hands them to whoever knows the answer. */
export class RequestAnswers {
  readonly strangers = new Strangers()
  private readonly routes: readonly Route[]
  private readonly turns = new EventLoopTurns()

  constructor(
    private readonly deps: RouteServices & { token: ControlApiToken },
    /** Null while nobody should reach us. */
    private readonly port: () => number | null,
  ) {
    this.routes = buildRoutes(deps)
  }

  /** Writes the whole answer, also when something fails. */
  readonly handle = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // An arrow field keeps its this when listen takes handle out of the object.
    if (!this.strangers.asks(request, response)) return
    const signal = leaveSignal(response)
    try {
      send(response, await this.answer(request, response, signal))
    } catch (error) {
      // Refusals are ordinary answers, and errors after the client has left reach nobody, so
      // neither is logged.
      if (!(error instanceof Refusal || signal.aborted)) {
        console.error('[control-api] request failed:', error)
      }
      send(response, refusal(error))
    }
  }

  private async answer(
    request: IncomingMessage,
    response: ServerResponse,
    signal: AbortSignal,
  ): Promise<Reply> {
    const { service, appVersion, token } = this.deps
    // Port and token are read anew for each request, so a renewed token counts from the next one
    // on. What admit throws keeps the socket from letIn and leaves the body unread.
    admit(request, this.port(), token.read())
    this.strangers.letIn(request.socket)
    const { method = 'GET', url = '/' } = request
    const sender = parseCaller(request)
    const caller = sender && service.sessionCalled(sender)
    if (caller) service.orchestrators.noteCaller(caller)

    const { pathname, searchParams: query } = target(url)
    if (pathname === '/mcp') {
      if (method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }
      const body = await readBody(request, response)
      const client = sanitizeClient(request, 'mcp')
      await this.turns.next()
      // Whatever comes of it is sent as 200.
      const work = handleMcpBody(service, body, appVersion, { client, caller, signal })
      // Work of 70 seconds sends blanks at 30 and 60, then the JSON. For the routes below this
      // would not do: after the first blank, a 201 or 404 can no longer be set.
      const answer = await showingLife(response, work)
      return answer === undefined ? { status: 202 } : { status: 200, body: answer }
    }
    for (const route of this.routes) {
      const params = matchRoute(route, method, pathname)
      if (!params) continue
      const body = method === 'POST' ? parseBody(await readBody(request, response)) : {}
      const client = sanitizeClient(request, 'api')
      await this.turns.next()
      // Nothing else is called like a conversation.
      if (params['id'] !== undefined) params['id'] = service.sessionCalled(params['id'])
      const answer = await route.handle({ body, query, params, client, caller, signal })
      if (answer instanceof Created) return { status: 201, body: answer.value }
      // A handler that returns null or undefined is answered with ok, while false, 0 and '' are
      // sent as they are.
      return { status: 200, body: answer ?? { ok: true } }
    }
    throw new Refusal('no_route', `No route for ${method} ${pathname}`)
  }
}

/** The path as it was sent, and the query. A whole address may stand there as well. */
function target(url: string): Pick<URL, 'pathname' | 'searchParams'> {
  // With the prefix, '/x?y=1' gives the path '/x' and the query y=1, and '//a/b' stays a path
  // instead of naming a host. What can't be parsed, such as '//' after a scheme alone, goes on as
  // a path without a query instead of throwing.
  const address = url.startsWith('/') ? `http://localhost${url}` : url
  return URL.canParse(address) ? new URL(address) : { pathname: url, searchParams: new URLSearchParams() }
}

function parseBody(text: string): Record<string, unknown> {
  if (text.trim() === '') return {}
  const badJson = (details = {}) => new Refusal('bad_json', 'Body must be a JSON object', details)
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch (error) {
    throw badJson({ reason: (error as Error).message })
  }
  if (isRecord(body)) return body
  throw badJson()
}
