import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/** Far fewer than the computer has to give. */
const MOST = 400
/** Thousands of requests, or of a body's chunks, fit into what is read at once, and each takes its time and memory. */
const BITE_BYTES = 512
/** Of strangers, before everybody else has their turn. */
const TURN_MS = 2
/** Longer ones aren't read after a refusal. */
const SHORT_BODY_BYTES = 4096

/**
 * The connections to a server over which nobody asks who may. Every account on this computer can open them, and so can a page in a
 * browser. When there are too many, the one goes that was quiet for longest, so that they never take the place of whoever was let
 * in, and they are heard little by little. Tailscale sends what several people ask over one connection, so the others go first.
 */
export class Strangers {
  private readonly connections = new Set<Socket>()
  /** Somebody was let in there before, and is likely to ask again. */
  private readonly shared = new WeakSet<Socket>()
  private readonly kept = new Set<Socket>()
  /** What is asked over a connection now, or was last. */
  private readonly asked = new WeakMap<Socket, { request: IncomingMessage; response: ServerResponse }>()
  private readonly readers = new WeakMap<Socket, () => void>()
  /** They have sent something that is yet to be read. */
  private readonly waiting = new Set<Socket>()
  private isHearing = false

  /** To be called before the server listens. */
  watch(server: Server): void {
    server.on('connection', (connection: Socket) => {
      this.came(connection)
      connection.once('close', () => {
        this.connections.delete(connection)
        this.waiting.delete(connection)
      })
      const read = () => this.hear(connection)
      this.readers.set(connection, read)
      connection.on('readable', read).on('resume', read)
    })
  }

  /** Whoever asks is a stranger until they are let in. Answers whether to listen to them. */
  asks(request: IncomingMessage, response: ServerResponse): boolean {
    const { socket } = request
    // No browser asks for the next thing before it has the last one.
    if (!response.socket && this.connections.has(socket)) {
      socket.destroy()
      return false
    }
    this.asked.set(socket, { request, response })
    this.came(socket)
    // Who asks next over this connection would wait behind what isn't read. Tailscale has somebody else ask there.
    if (hasLongBody(request)) response.setHeader('Connection', 'close')
    return true
  }

  /** Something else than HTTP comes over the connection from now on. */
  upgrades(connection: Socket): void {
    const read = this.readers.get(connection)
    if (read) connection.off('readable', read).off('resume', read)
    this.came(connection)
  }

  /** What is asked there comes from somebody who may. */
  letIn(connection: Socket): void {
    this.connections.delete(connection)
    this.shared.add(connection)
    const response = this.asked.get(connection)?.response
    if (response && !response.headersSent) response.removeHeader('Connection')
  }

  /** Keeps a connection while we find out who asks. */
  async keepDuring<Result>(connection: Socket, search: Promise<Result>): Promise<Result> {
    this.kept.add(connection)
    return search.finally(() => this.kept.delete(connection))
  }

  private came(connection: Socket): void {
    this.connections.delete(connection)
    if (connection.destroyed) return
    if (this.connections.size >= MOST + this.kept.size) this.endQuietest()
    this.connections.add(connection)
  }

  private endQuietest(): void {
    let quietest: Socket | undefined
    for (const connection of this.connections) {
      if (this.kept.has(connection)) continue
      quietest ??= connection
      if (this.shared.has(connection)) continue
      quietest = connection
      break
    }
    if (!quietest) return
    this.connections.delete(quietest)
    quietest.destroy()
  }

  private hear(connection: Socket): void {
    if (!this.connections.has(connection) || this.shared.has(connection)) {
      this.read(connection)
      return
    }
    this.waiting.add(connection)
    if (this.isHearing) return
    this.isHearing = true
    setImmediate(this.hearStrangers)
  }

  private readonly hearStrangers = (): void => {
    const end = performance.now() + TURN_MS
    for (const connection of this.waiting) {
      if (performance.now() > end) return void setImmediate(this.hearStrangers)
      this.waiting.delete(connection)
      this.read(connection, BITE_BYTES)
      // One that was just ended would be heard on until it has closed.
      if (connection.destroyed) continue
      if (connection.readableLength > 0 && !this.isBodyUnwanted(connection)) this.waiting.add(connection)
    }
    this.isHearing = false
  }

  /** What is read here, the server hears as data. */
  private read(connection: Socket, limit = Number.POSITIVE_INFINITY): void {
    if (this.isBodyUnwanted(connection)) return
    connection.read(connection.readableLength > limit ? limit : undefined)
  }

  /** Nothing of a stranger's body lies here before somebody wants it. */
  private isBodyUnwanted(connection: Socket): boolean {
    const request = this.asked.get(connection)?.request
    if (!request || request.complete) return false
    return this.connections.has(connection)
      ? request.readableFlowing !== true
      : request.readableLength >= request.readableHighWaterMark
  }
}

const hasLongBody = ({ headers }: IncomingMessage) =>
  headers['transfer-encoding'] !== undefined || Number(headers['content-length']) > SHORT_BODY_BYTES
