import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { toBrowserAddress } from './addresses'
import type { PageAnswer } from './page-files'
import { Strangers } from './strangers'

type LargeAnswer = PageAnswer & { body: Readable }

/** The browser asks at once. If it doesn't, the frame has gone. */
const PATIENCE_MS = 10_000

/**
 * The pipe to the browser also carries the terminals' output, which would wait behind a large answer. So the browser fetches
 * those from here, each under a secret that is good for one request.
 */
export class LargeAnswers {
  private readonly waiting = new Map<string, LargeAnswer>()
  private readonly strangers = new Strangers()
  private server: Promise<Server> | undefined

  /** Where the answer can be fetched once. */
  async offer(answer: LargeAnswer): Promise<string> {
    this.server ??= this.listen()
    const { port } = (await this.server).address() as AddressInfo
    const path = `/${randomBytes(24).toString('hex')}`
    this.waiting.set(path, answer)
    setTimeout(() => this.take(path)?.body.destroy(), PATIENCE_MS).unref()
    return `http://127.0.0.1:${port}${path}`
  }

  async stop(): Promise<void> {
    for (const path of this.waiting.keys()) this.take(path)?.body.destroy()
    const server = await this.server
    server?.close()
    server?.closeAllConnections()
  }

  private take(path: string): LargeAnswer | undefined {
    const answer = this.waiting.get(path)
    this.waiting.delete(path)
    return answer
  }

  private async listen(): Promise<Server> {
    const server = createServer((request, response) => void this.serve(request, response))
    this.strangers.watch(server)
    server.listen(0, '127.0.0.1').unref()
    await once(server, 'listening')
    return server
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.strangers.asks(request, response)) return
    const answer = this.take(request.url ?? '')
    if (!answer) {
      response.writeHead(404).end()
      return
    }
    this.strangers.letIn(request.socket)
    const headers = Object.entries(answer.headers).map(([name, value]) => [name, toBrowserAddress(value)])
    response.writeHead(answer.status, Object.fromEntries(headers))
    // A frame that goes away ends the reading, too.
    await pipeline(answer.body, response).catch(() => {})
  }
}
