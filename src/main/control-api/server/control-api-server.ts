import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ControlApiState } from '../../../shared/control-api/state'
import { type ControlApiSettings, DEFAULT_CONTROL_API } from '../../../shared/records/settings'
import { ControlApiError } from '../control-api-error'
import { handleMcpBody } from '../mcp/handle-mcp-body'
import { Created, matchRoute, type Route } from '../routes/route'
import { buildRoutes, type RouteServices } from '../routes/routes'
import { admit, parseCaller, sanitizeClient } from './admission'
import { DiscoveryFile } from './discovery-file'
import { leaveSignal, type Reply, readBody, refusal, send } from './exchange'
import type { ControlApiToken } from './token'

const HOST = '127.0.0.1'

interface ControlApiServerOptions extends RouteServices {
  token: ControlApiToken
  /** Where scripts look for the address and the token. */
  discoveryFolder: string
  /** Why this run must not listen, if so. */
  obstacle?: string | undefined
}

/** Answers agents and scripts on this machine, by HTTP, as long as the person wants it. */
export class ControlApiServer {
  private readonly routes: readonly Route[]
  private readonly discovery: DiscoveryFile
  private listener: { server: Server; port: number } | undefined
  private error: string | undefined
  /** Ends when the last change that was asked for has ended. */
  private changes: Promise<unknown> = Promise.resolve()
  /** Ends when the last request that has arrived may be answered. */
  private turns: Promise<void> = Promise.resolve()

  constructor(private readonly options: ControlApiServerOptions) {
    this.routes = buildRoutes(options)
    this.discovery = new DiscoveryFile(options.discoveryFolder)
  }

  state(): ControlApiState {
    return {
      running: this.listener !== undefined,
      port: this.listener?.port ?? null,
      ...(this.addresses() ?? { url: null, mcpUrl: null }),
      token: this.options.token.read(),
      discoveryPath: this.discovery.path,
      ...(this.error !== undefined && { error: this.error }),
    }
  }

  /** Never fails: what went wrong stands in the answer. */
  apply(settings: Partial<ControlApiSettings>): Promise<ControlApiState> {
    const { enabled, port } = { ...DEFAULT_CONTROL_API, ...settings }
    return this.inTurn(async () => {
      await this.end()
      this.error = undefined
      if (enabled) await this.start(port)
      return this.state()
    })
  }

  /** Whoever has the old token is refused from now on. */
  regenerateToken(): ControlApiState {
    this.options.token.renew()
    this.announce()
    return this.state()
  }

  /** Ends at once what listens, for who quits may not wait, and then what was just about to. */
  async stop(): Promise<void> {
    await Promise.all([this.end(), this.inTurn(() => this.end())])
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const changed = this.changes.then(change)
    this.changes = changed.catch(() => {})
    return changed
  }

  private async start(port: number): Promise<void> {
    this.error = this.options.obstacle
    if (this.error !== undefined) return
    try {
      this.listener = await listen(port, (request, response) => void this.handle(request, response))
      console.log(`[control-api] listening on ${this.addresses()!.url}`)
      this.announce()
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      this.error =
        code === 'EADDRINUSE'
          ? `Port ${port} is already in use. Pick another port.`
          : `Could not start: ${message}`
    }
  }

  private async end(): Promise<void> {
    this.options.service.orchestrators.clear()
    this.discovery.remove()
    const server = this.listener?.server
    this.listener = undefined
    if (!server) return
    const closed = new Promise(resolve => server.close(resolve))
    server.closeAllConnections()
    await closed
  }

  private addresses(): { url: string; mcpUrl: string } | null {
    if (!this.listener) return null
    const url = `http://${HOST}:${this.listener.port}`
    return { url, mcpUrl: `${url}/mcp` }
  }

  private announce(): void {
    const addresses = this.addresses()
    if (addresses) this.discovery.write({ ...addresses, token: this.options.token.read() })
  }

  /** However many requests arrive together, the terminals get their time between any two of them. */
  private turn(): Promise<void> {
    this.turns = this.turns.then(() => nextTurn())
    return this.turns
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const signal = leaveSignal(response)
    let reply: Reply
    try {
      reply = await this.answer(request, response, signal)
    } catch (error) {
      if (!(error instanceof ControlApiError || signal.aborted)) {
        console.error('[control-api] request failed:', error)
      }
      reply = refusal(error)
    }
    send(response, reply)
  }

  private async answer(
    request: IncomingMessage,
    response: ServerResponse,
    signal: AbortSignal,
  ): Promise<Reply> {
    const { service, appVersion, token } = this.options
    admit(request, this.listener?.port ?? null, token.read())
    const { method = 'GET', url = '/' } = request
    const caller = parseCaller(request)
    if (caller) service.orchestrators.noteCaller(caller)

    const { pathname, searchParams: query } = target(url)
    if (pathname === '/mcp') {
      if (method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }
      const body = await readBody(request, response)
      const client = sanitizeClient(request, 'mcp')
      await this.turn()
      const answer = await handleMcpBody(service, body, appVersion, { client, caller, signal })
      return answer === undefined ? { status: 202 } : { status: 200, body: answer }
    }
    for (const route of this.routes) {
      const params = matchRoute(route, method, pathname)
      if (!params) continue
      const body = method === 'POST' ? parseBody(await readBody(request, response)) : {}
      const client = sanitizeClient(request, 'api')
      await this.turn()
      const answer = await route.handle({ body, query, params, client, caller, signal })
      if (answer instanceof Created) return { status: 201, body: answer.value }
      return { status: 200, body: answer ?? { ok: true } }
    }
    throw new ControlApiError(404, 'no_route', `No route for ${method} ${pathname}`)
  }
}

function listen(
  port: number,
  handle: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<{ server: Server; port: number }> {
  return new Promise((resolve, reject) => {
    // Who sends no host is told so by us, as all others are that we refuse.
    const server = createServer({ requireHostHeader: false }, handle)
    server.once('error', reject)
    server.listen({ port, host: HOST }, () => {
      server.off('error', reject)
      server.on('error', error => console.error('[control-api] server error:', error))
      resolve({ server, port: (server.address() as AddressInfo).port })
    })
  })
}

/** The path as it was sent, and the query. A whole address may stand there as well. */
function target(url: string): Pick<URL, 'pathname' | 'searchParams'> {
  const address = url.startsWith('/') ? `http://${HOST}${url}` : url
  return URL.canParse(address) ? new URL(address) : { pathname: url, searchParams: new URLSearchParams() }
}

function parseBody(text: string): Record<string, unknown> {
  if (text.trim() === '') return {}
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch {
    body = null
  }
  if (typeof body === 'object' && body !== null && !Array.isArray(body)) {
    return body as Record<string, unknown>
  }
  throw new ControlApiError(400, 'bad_json', 'Body must be a JSON object')
}
