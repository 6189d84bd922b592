import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { FeedbackBuild } from '../src/shared/feedback/relay'

const PLACE = '/functions/v1/qz-tavrel-ingest/0b0e7a52-6f0e-4c34-9d29-1c6f0b1d2e3f'
const TOKEN = 'qz_ingest_for-tests-0123456789'
export const PASSWORD = 'open sesame'

interface Received {
  key: string
  // biome-ignore lint/suspicious/noExplicitAny: a report as it stands in JSON.
  body: any
}

type Answer = (response: ServerResponse, accept: () => void) => void

/** Takes reports as the maker's service does, over a connection that only applications with its certificate trust. */
export class FeedbackService {
  readonly received: Received[] = []
  /** The comments of those that were accepted. */
  readonly accepted: string[] = []
  /** What is answered next, and when all is used up. */
  readonly answers: Answer[] = []
  otherwise: Answer = (_, accept) => accept()
  hints: object[] = []

  private constructor(
    private readonly folder: string,
    readonly build: FeedbackBuild,
    readonly stop: () => void,
  ) {}

  static async start(): Promise<FeedbackService> {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-feedback-'))
    const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')]
    const request = 'req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=feedback'.split(' ')
    const names = ['-addext', 'subjectAltName=IP:127.0.0.1']
    execFileSync('openssl', [...request, ...names, '-keyout', key, '-out', certificate], { stdio: 'ignore' })
    const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, (...exchange) =>
      service.answer(...exchange),
    )
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    const { port } = server.address() as AddressInfo
    const build = {
      endpoint: `https://127.0.0.1:${port}${PLACE}`,
      token: TOKEN,
      hostSuffix: '.0.0.1',
      passwordSalt: 'salt',
      passwordHash: createHash('sha256').update(`salt:${PASSWORD}`).digest('hex'),
    }
    writeFileSync(join(folder, 'feedback.json'), JSON.stringify(build))
    const service = new FeedbackService(folder, build, () => {
      server.closeAllConnections()
      server.close()
      rmSync(folder, { recursive: true, force: true })
    })
    return service
  }

  /** For an application that shall know the service. */
  get env(): NodeJS.ProcessEnv {
    return {
      ORVANE_FEEDBACK: join(this.folder, 'feedback.json'),
      NODE_EXTRA_CA_CERTS: join(this.folder, 'certificate.pem'),
    }
  }

  /** Of all that came, once for each attempt. */
  get comments(): string[] {
    return this.received.map(({ body }) => body.report.comment)
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { authorization, 'idempotency-key': key } = request.headers
    if (authorization !== `Bearer ${TOKEN}`) {
      response.writeHead(401).end()
    } else if (request.method === 'GET') {
      response.end(JSON.stringify({ ok: true, hints: this.hints }))
    } else {
      const body = JSON.parse(await text(request))
      this.received.push({ key: String(key), body })
      const answer = this.answers.shift() ?? this.otherwise
      answer(response, () => {
        this.accepted.push(body.report.comment)
        response.end('{"ok":true,"id":"1"}')
      })
    }
  }
}
