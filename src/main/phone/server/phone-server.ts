import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import type { PhoneState } from '../../../shared/phone/state'
import { DEFAULT_PHONE, type PhoneSettings } from '../../../shared/records/settings'
import type { SessionScreenStatus } from '../../../shared/session-screen-status'
import { type FullAccess, isDeviceOwner } from '../access/access'
import type { TailscaleStatus } from '../access/tailscale-status'
import type { PhonePush } from '../alerts/phone-push'
import type { PhoneDevices } from '../devices/phone-devices'
import type { PhoneDocTokens } from '../documents/doc-tokens'
import type { ActedRequests } from './acted-requests'
import type { Held } from './held'
import type { PageFiles } from './page-files'
import { PhoneSockets, type SocketHandlers } from './phone-sockets'
import { type AnswerDependencies, RequestAnswers } from './request-answers'
import { Visitors } from './visitors'

const HOST = '127.0.0.1'
const HEADERS_TIMEOUT_MS = 15_000
/** A photo takes minutes on a slow line. */
const REQUEST_TIMEOUT_MS = 600_000
/** Who takes nothing of an answer for so long gets no more of it. */
const STALLED_MS = 60_000
/** Tailscale ends them sooner, after 90 s. Whoever needs a new one may wait behind all that strangers open. */
const KEPT_CONNECTION_MS = 120_000
/** Whoever finds no room in this queue is let wait for a second by the system. Strangers can fill it. */
const BACKLOG = 4096
const TAILSCALE_RECHECK_MS = 60_000

export interface PhoneServerDependencies {
  devices: PhoneDevices
  acted: ActedRequests
  push: PhonePush
  tailscale: TailscaleStatus
  page: PageFiles
  documentTokens: PhoneDocTokens
  sockets: SocketHandlers
  answers: AnswerDependencies
  /** The transfers that run. */
  downloads: Held
  /** Whether anybody is to hear of what the agents do; answers what they do now. */
  followStatus(isOn: boolean): readonly SessionScreenStatus[]
  /** Null for all paired devices. */
  onDeviceRevoked(deviceId: string | null): void
  onStateChange(): void
  maskLine(text: string): string
}

/** Serves the person's phones on this computer alone, from where Tailscale passes it on to them. */
export class PhoneServer {
  private readonly visitors: Visitors
  private readonly answers: RequestAnswers
  private readonly sockets: PhoneSockets
  private listener: { server: Server; port: number } | undefined
  private error: string | undefined
  private tailscaleTimer: NodeJS.Timeout | undefined
  /** Ends when the last change that was asked for has ended. */
  private changes: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: PhoneServerDependencies) {
    const { devices, tailscale, onStateChange } = deps
    this.visitors = new Visitors({
      devices,
      tailscale,
      isOn: () => this.listener !== undefined,
      onChange: onStateChange,
    })
    const shared = { ...deps, visitors: this.visitors }
    this.answers = new RequestAnswers({ ...shared, ...deps.answers })
    this.sockets = new PhoneSockets(shared, deps.sockets)
    devices.on('changed', onStateChange)
    devices.on('revoked', id => this.revoked(id))
  }

  /** Never fails: what went wrong stands in the answer. */
  apply(settings: Partial<PhoneSettings>): Promise<PhoneState> {
    const { enabled, port } = { ...DEFAULT_PHONE, ...settings }
    return this.inTurn(async () => {
      await this.end()
      this.error = undefined
      if (enabled) await this.start(port)
      this.deps.onStateChange()
      return this.state()
    })
  }

  /** Ends at once what listens, for who quits may not wait, and then what was just about to. */
  async stop(): Promise<void> {
    await Promise.all([this.end(), this.inTurn(() => this.end())])
  }

  state(): PhoneState {
    const { tailscale, devices, push } = this.deps
    const port = this.listener?.port ?? null
    const { found, owner, isShared, dnsName, stopped } = tailscale.peek() ?? NO_TAILSCALE
    const connections = this.visitors.connections.list(Date.now())
    const pushError = push.keysProblem()
    return {
      running: port !== null,
      port,
      localUrl: port === null ? null : `http://${HOST}:${port}/`,
      ...(this.error !== undefined && { error: this.error }),
      tailscale: { found, owner, isShared, dnsName, stopped },
      phoneUrl: dnsName && `https://${dnsName}/`,
      serveCommand: `${tailscale.command} serve --bg --https=443 http://${HOST}:${port ?? DEFAULT_PHONE.port}`,
      serveOffCommand: `${tailscale.command} serve --https=443 off`,
      devices: devices.list(),
      pairing: devices.activePairing(),
      connected: connections.length,
      connections,
      pushDevices: push.count(),
      ...(pushError && { pushError }),
    }
  }

  /** As `state`, after another look at Tailscale. */
  async refresh(): Promise<PhoneState> {
    if (this.listener) await this.checkTailscale()
    return this.state()
  }

  /** What agents did, for the phones' alerts. */
  statusChanged(changes: readonly SessionScreenStatus[]): void {
    if (this.listener) this.deps.push.onStatus(changes.map(change => this.masked(change)))
  }

  stillAllowed(access: FullAccess): boolean {
    return this.visitors.stillAllowed(access)
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const changed = this.changes.then(change)
    this.changes = changed.catch(() => {})
    return changed
  }

  private async start(port: number): Promise<void> {
    const { push, followStatus } = this.deps
    try {
      this.listener = await this.listen(port)
      console.log(`[phone] listening on http://${HOST}:${this.listener.port}/`)
    } catch (error) {
      this.error = phoneListenError(error as NodeJS.ErrnoException, port)
      return
    }
    push.begin(followStatus(true).map(status => this.masked(status)))
    void this.checkTailscale({ isFirst: true })
    this.tailscaleTimer = setInterval(() => void this.checkTailscale(), TAILSCALE_RECHECK_MS)
  }

  private async end(): Promise<void> {
    const { acted, downloads, documentTokens, followStatus } = this.deps
    const server = this.listener?.server
    this.listener = undefined
    if (!server) return
    clearInterval(this.tailscaleTimer)
    followStatus(false)
    this.sockets.endAll()
    downloads.end()
    documentTokens.clear()
    acted.clear()
    this.visitors.connections.clear()
    const closed = new Promise(resolve => server.close(resolve))
    server.closeAllConnections()
    await closed
  }

  private async checkTailscale({ isFirst = false } = {}): Promise<void> {
    const { tailscale, onStateChange } = this.deps
    const before = tailscale.peek()?.stopped
    const { stopped } = await tailscale.read(true)
    if (isFirst || stopped !== before) onStateChange()
  }

  private masked({ question, ...status }: SessionScreenStatus): SessionScreenStatus {
    return question === undefined ? status : { ...status, question: this.deps.maskLine(question) }
  }

  /** Whatever a phone held ends with its access. What the owner's own devices hold stays. */
  private revoked(deviceId: string | null): void {
    const { downloads, documentTokens, push, onDeviceRevoked } = this.deps
    const isOwner = (owner: string) => isDeviceOwner(owner, deviceId)
    this.sockets.revoke(isOwner)
    downloads.end(isOwner)
    documentTokens.forget(isOwner)
    push.forgetOwner(isOwner)
    this.visitors.connections.forget(isOwner)
    onDeviceRevoked(deviceId)
  }

  private listen(port: number): Promise<{ server: Server; port: number }> {
    return new Promise((resolve, reject) => {
      const { strangers } = this.visitors
      const timeouts = {
        headersTimeout: HEADERS_TIMEOUT_MS,
        requestTimeout: REQUEST_TIMEOUT_MS,
        keepAliveTimeout: KEPT_CONNECTION_MS,
      }
      // Who sends no host is told so by us, as all others are that we refuse.
      const server = createServer(
        { requireHostHeader: false, ...timeouts },
        (request: IncomingMessage, response: ServerResponse) => {
          if (!strangers.asks(request, response)) return
          response.on('timeout', endIfStalled)
          void this.answers.handle(request, response)
        },
      )
      server.timeout = STALLED_MS
      strangers.watch(server)
      server.on('upgrade', this.sockets.upgrade)
      server.once('error', reject)
      server.listen({ port, host: HOST, backlog: BACKLOG }, () => {
        server.off('error', reject)
        server.on('error', error => console.error('[phone] server error:', error))
        resolve({ server, port: (server.address() as AddressInfo).port })
      })
    })
  }
}

/** Of a connection over which nothing went for a while. We may be working on the answer still. */
function endIfStalled(connection: Socket): void {
  if (connection.writableLength > 0) connection.destroy()
  else connection.setTimeout(STALLED_MS)
}

const NO_TAILSCALE = { found: false, owner: null, isShared: false, dnsName: null, stopped: false }

function phoneListenError({ code, message }: NodeJS.ErrnoException, port: number): string {
  return code === 'EADDRINUSE'
    ? `Port ${port} is in use by another program — quit that program, then turn Phone on again.`
    : message
}
