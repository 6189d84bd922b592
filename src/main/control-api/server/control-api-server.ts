import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { ControlApiState } from '../../../shared/control-api/state'
import { type ControlApiSettings, DEFAULT_CONTROL_API } from '../../../shared/records/settings'
import type { RouteServices } from '../routes/routes'
import { DiscoveryFile } from './discovery-file'
import { RequestAnswers } from './request-answers'
import type { ControlApiToken } from './token'

const HOST = '127.0.0.1'
/** After a busy moment, a connection that has been quiet for too long ends before the request on it is read. */
const KEPT_CONNECTION_MS = 120_000

interface ControlApiServerOptions extends RouteServices {
  token: ControlApiToken
  /** Where scripts look for the address and the token. */
  discoveryFolder: string
  /** Why this run must not listen, if so. */
  obstacle?: string | undefined
}

/** Answers agents and scripts on this machine, by HTTP, as long as the person wants it. */
export class ControlApiServer {
  private readonly answers: RequestAnswers
  private readonly discovery: DiscoveryFile
  private listener: { server: Server; port: number } | undefined
  private error: string | undefined
  private hasStarted = false
  /** Ends when the last change that was asked for has ended. */
  private changes: Promise<unknown> = Promise.resolve()

  constructor(private readonly options: ControlApiServerOptions) {
    this.answers = new RequestAnswers(options, () => this.listener?.port ?? null)
    this.discovery = new DiscoveryFile(options.discoveryFolder)
  }

  state(): ControlApiState {
    return {
      running: this.listener !== undefined,
      port: this.listener?.port ?? null,
      ...(this.addresses() ?? { url: null, mcpUrl: null }),
      token: this.options.token.read(),
      discoveryPath: this.discovery.path,
      headersScript: this.discovery.headersScript,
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
      this.listener = await listen(port, this.answers)
      console.log(`[control-api] listening on ${this.addresses()!.url}`)
      this.announce()
    } catch (error) {
      await this.end()
      const { code, message } = error as NodeJS.ErrnoException
      // Clients of the last run may have shown the token to whoever listens there now.
      if (code === 'EADDRINUSE' && !this.hasStarted) this.options.token.renew()
      this.error =
        code === 'EADDRINUSE'
          ? `Port ${port} is already in use. Pick another port.`
          : `Could not start: ${message}`
    }
    this.hasStarted = true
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
    if (!addresses) return
    const problem = this.discovery.write({ ...addresses, token: this.options.token.read() })
    this.error = problem && `Scripts can't find it: ${this.discovery.path} could not be written (${problem}).`
  }
}

function listen(
  port: number,
  { handle, strangers }: RequestAnswers,
): Promise<{ server: Server; port: number }> {
  return new Promise((resolve, reject) => {
    // Who sends no host is told so by us, as all others are that we refuse.
    const server = createServer({ requireHostHeader: false, keepAliveTimeout: KEPT_CONNECTION_MS }, handle)
    strangers.watch(server)
    server.once('error', reject)
    server.listen({ port, host: HOST }, () => {
      server.off('error', reject)
      server.on('error', error => console.error('[control-api] server error:', error))
      resolve({ server, port: (server.address() as AddressInfo).port })
    })
  })
}
