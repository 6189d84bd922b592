import { type IncomingMessage, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { PHONE_API, PHONE_CLOSE_CODES } from '../../../shared/phone/api'
import type { PhoneRole } from '../../../shared/phone/state'
import { type FullAccess, ownerKey } from '../access/access'
import { hostAllowed, sameOrigin } from '../access/addresses'
import type { ActedRequests, Once } from './acted-requests'
import { Held } from './held'
import { target } from './target'
import type { Visitors } from './visitors'

const MAX_MESSAGE_BYTES = 1024 * 1024
const CHAT_EVENTS = new RegExp(`^${PHONE_API.chat}/([^/]+)/events$`)

export interface SocketVisit {
  sessionId: string
  role: PhoneRole
  stillAllowed(): boolean
  /** As with `ActedRequests`, for this phone. */
  once<Answer>(requestId: unknown, act: () => Answer, options?: Once<Answer>): Answer
}

export interface SocketHandlers {
  sessionExists(id: string): boolean
  chat(socket: WebSocket, visit: SocketVisit): void
  terminal(socket: WebSocket, visit: SocketVisit): void
}

interface SocketDependencies {
  visitors: Visitors
  acted: ActedRequests
  onStateChange(): void
}

/** The phones' open chats and terminals. */
export class PhoneSockets {
  private readonly acceptor = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    perMessageDeflate: false,
  })
  private readonly held = new Held()

  constructor(
    private readonly deps: SocketDependencies,
    private readonly handlers: SocketHandlers,
  ) {}

  revoke(isOwner: (owner: string) => boolean): void {
    this.held.end(isOwner)
  }

  /** Also those whose phones have yet to answer that they were closed. */
  endAll(): void {
    for (const socket of this.acceptor.clients) socket.terminate()
  }

  readonly upgrade = async (request: IncomingMessage, connection: Duplex, head: Buffer): Promise<void> => {
    // Whoever goes before we have answered is no failure of ours.
    connection.on('error', () => connection.destroy())
    this.deps.visitors.strangers.upgrades(request.socket)
    try {
      const refusal = await this.admit(request, connection, head)
      if (refusal !== null) refuse(connection, refusal)
    } catch {
      connection.destroy()
    }
  }

  /** Answers the status of a refusal; null when the socket is open. */
  private async admit(request: IncomingMessage, connection: Duplex, head: Buffer): Promise<number | null> {
    if (!hostAllowed(request.headers.host)) return 421
    if (!sameOrigin(request.headers)) return 403
    const decide = await this.deps.visitors.prepare(request)
    // No wait from here until the socket is held: a device that is disconnected meanwhile would keep it.
    const access = decide()
    if (access.level === 'none') return 401
    const { path, query } = target(request)
    const chat = CHAT_EVENTS.exec(path)
    if (!chat && path !== PHONE_API.terminal) return 404
    const sessionId = chat ? decodeURIComponent(chat[1]!) : (query.get('session') ?? '')
    if (!this.handlers.sessionExists(sessionId)) return 404
    this.acceptor.handleUpgrade(request, connection, head, socket => {
      const visit = this.hold(socket, access, sessionId)
      if (chat) this.handlers.chat(socket, visit)
      else this.handlers.terminal(socket, visit)
    })
    return null
  }

  private hold(socket: WebSocket, access: FullAccess, sessionId: string): SocketVisit {
    const { visitors, acted, onStateChange } = this.deps
    const owner = ownerKey(access)
    const release = this.held.add(owner, () => socket.close(PHONE_CLOSE_CODES.revoked, 'revoked'))
    // A socket that fails closes as well.
    socket.on('error', () => {})
    socket.once('close', () => {
      release()
      visitors.connections.closed(owner, Date.now())
      onStateChange()
    })
    visitors.connections.opened(owner)
    onStateChange()
    return {
      sessionId,
      role: access.role,
      stillAllowed: () => visitors.stillAllowed(access),
      once: (requestId, act, options) => acted.once(owner, requestId, act, options),
    }
  }
}

function refuse(connection: Duplex, status: number): void {
  const head = `HTTP/1.1 ${status} ${STATUS_CODES[status]}`
  // Whoever doesn't hang up would keep the server from ending.
  connection.end(`${head}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`, () => connection.destroy())
}
