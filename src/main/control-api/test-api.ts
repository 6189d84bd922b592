/*
 * Puts the real control API server in front of the test service, so that tests can speak to it
 * over HTTP. `createApi` builds both and has the server stopped when the test ends; `startApi`
 * also lets it listen and adds `ask`, which sends requests with the right host and token unless a
 * test changes them. Both have to be called within a running test, because the clean-up is
 * registered there.
 */
import { mkdtempSync } from 'node:fs'
import { type OutgoingHttpHeaders, request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { RouteServices } from './routes/routes'
import { ControlApiServer } from './server/control-api-server'
import { ControlApiToken } from './server/token'
import { startService } from './test-service'

/** The service behind a server that doesn't listen yet. */
export function createApi({ queues, crons }: Pick<RouteServices, 'queues' | 'crons'> = {}) {
  // Keeps log output out of the test report.
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const parts = startService()
  const discoveryFolder = join(mkdtempSync(join(homedir(), 'user-')), '.orvane')
  const server = new ControlApiServer({
    service: parts.service,
    queues,
    crons,
    token: new ControlApiToken(parts.store),
    appVersion: '1.2.3',
    discoveryFolder,
  })
  // Registered before the server listens, so it is stopped even if the test fails early.
  onTestFinished(() => server.stop())
  return { ...parts, server }
}

export async function startApi(services?: Pick<RouteServices, 'queues' | 'crons'>) {
  const api = createApi(services)
  // Port 0 lets the system choose a free port, so tests that run side by side don't collide. The
  // answer holds the real one.
  const { port, token, mcpUrl } = await api.server.apply({ enabled: true, port: 0 })
  return { ...api, port: port!, token, mcpUrl: mcpUrl!, ask: asker(port!, token) }
}

interface Asked {
  /** A header of null is left out. */
  headers?: Record<string, string | string[] | null>
  body?: unknown
}

interface Answer {
  status: number
  headers: NodeJS.Dict<string | string[]>
  // biome-ignore lint/suspicious/noExplicitAny: each request has an answer of its own.
  body: any
}

/** Sends also what no well-behaved client would. */
function asker(port: number, token: string) {
  return (method: string, path: string, { headers = {}, body }: Asked = {}): Promise<Answer> =>
    new Promise((resolve, reject) => {
      // Given headers replace the defaults only when written in lower case: "Authorization" would
      // be a second key beside "authorization".
      const all = { host: `127.0.0.1:${port}`, authorization: `Bearer ${token}`, ...headers }
      // This is how a default is taken away: `{ authorization: null }` sends the request without a
      // token.
      const sent = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== null))
      // `setHost: false` stops Node from adding a Host header of its own, so a test can send a
      // wrong one or none.
      const asked = request({
        port,
        host: '127.0.0.1',
        method,
        path,
        headers: sent as OutgoingHttpHeaders,
        setHost: false,
      })
      // Resolves with any status, also 4xx and 5xx; only a failed connection rejects.
      asked.once('error', reject).once('response', async response => {
        let text = ''
        for await (const chunk of response.setEncoding('utf8')) text += chunk
        const { statusCode = 0, headers } = response
        // An answer without content keeps the empty text as its body, since that is no valid JSON.
        resolve({ status: statusCode, headers, body: text && JSON.parse(text) })
      })
      // A text goes out exactly as given, so a test can send broken JSON; an object is turned into
      // JSON first.
      asked.end(typeof body === 'string' ? body : body && JSON.stringify(body))
    })
}
