import { once } from 'node:events'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { FIRST_WINDOW_ORIGIN } from './addresses'
import type { DevtoolsSession } from './devtools-pipe'

const MOST_PORTS_TRIED = 20
/** The browser asks once. Others may connect, too. */
const MOST_CONNECTIONS = 20
/** No browser takes so long to come up. */
const GIVEN_UP_MS = 120_000

/**
 * The window that a browser comes up with; to ask for one later takes far longer. Nothing may load in it before our
 * scripts are in place, so it asks for an address where somebody listens and never answers. Every account on this computer can
 * see that address. So we listen there until the window has its page, over IPv4 and IPv6: the browser may ask either, and whoever
 * took our place would have a page in our window.
 */
export class FirstWindow {
  readonly address: string

  private constructor(
    private readonly servers: readonly Server[],
    port: number,
  ) {
    this.address = `${FIRST_WINDOW_ORIGIN}:${port}/`
    setTimeout(() => this.close(), GIVEN_UP_MS).unref()
  }

  /** Null where no port is free on both. */
  static async prepare(): Promise<FirstWindow | null> {
    for (let tried = 0; tried < MOST_PORTS_TRIED; tried++) {
      const first = await listen('127.0.0.1', 0)
      const { port } = first.address() as AddressInfo
      try {
        return new FirstWindow([first, await listen('::1', port)], port)
      } catch (error) {
        // Without IPv6, nobody can be asked there.
        if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') return new FirstWindow([first], port)
        first.close()
      }
    }
    return null
  }

  /** To be called before the browser is asked for its targets. */
  openedIn(browser: DevtoolsSession): Promise<{ targetId: string }> {
    return new Promise(resolve => {
      let targetId: string | undefined
      const stop = browser.on('Target.targetCreated', ({ targetInfo }) => {
        if (targetInfo.url !== this.address) return
        stop()
        targetId = targetInfo.targetId
        resolve(targetInfo)
      })
      const stopWaiting = browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
        if (targetInfo.targetId !== targetId || targetInfo.url.startsWith(FIRST_WINDOW_ORIGIN)) return
        stopWaiting()
        this.close()
      })
    })
  }

  private close(): void {
    for (const server of this.servers) server.close()
  }
}

async function listen(host: string, port: number): Promise<Server> {
  const server = createServer(connection => connection.on('error', () => {}).resume())
  server.maxConnections = MOST_CONNECTIONS
  server.listen(port, host).unref()
  await once(server, 'listening')
  return server
}
