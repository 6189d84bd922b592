import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { FIRST_WINDOW_ORIGIN } from './addresses'
import type { DevtoolsSession } from './devtools-pipe'

/**
 * The window that a browser comes up with; to ask for one later takes far longer. Nothing may load in it before our
 * scripts are in place, so it asks for an address where somebody listens and never answers.
 */
export class FirstWindow {
  private constructor(readonly address: string) {}

  static async prepare(): Promise<FirstWindow> {
    const server = createServer(connection => {
      connection.on('error', () => {}).resume()
      server.close()
    })
    server.listen(0, '127.0.0.1').unref()
    await once(server, 'listening')
    return new FirstWindow(`${FIRST_WINDOW_ORIGIN}:${(server.address() as AddressInfo).port}/`)
  }

  /** To be called before the browser is asked for its targets. */
  openedIn(browser: DevtoolsSession): Promise<{ targetId: string }> {
    return new Promise(resolve => {
      const stop = browser.on('Target.targetCreated', ({ targetInfo }) => {
        if (targetInfo.url !== this.address) return
        stop()
        resolve(targetInfo)
      })
    })
  }
}
