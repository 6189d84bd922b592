import type { IncomingMessage, ServerResponse } from 'node:http'
import { Refusal } from '../../refusal'
import { statusOf } from './statuses'

const MAX_BODY_BYTES = 1024 * 1024
const JSON_TYPE = 'application/json; charset=utf-8'
/** Some clients give up on an answer that doesn't begin within minutes. */
const SIGN_OF_LIFE_MS = 30_000

export interface Reply {
  status: number
  /** Sent as JSON; none sends no body. */
  body?: unknown
  headers?: Readonly<Record<string, string>>
}

export function send(response: ServerResponse, { status, body, headers = {} }: Reply): void {
  if (response.writableEnded || response.destroyed) return
  const text = body === undefined ? undefined : JSON.stringify(body)
  if (!response.headersSent) {
    response.statusCode = status
    if (text) response.setHeader('Content-Type', JSON_TYPE)
    for (const [name, value] of Object.entries(headers)) response.setHeader(name, value)
  }
  response.end(text)
}

/** Begins the answer while the work still goes on, with blanks, which mean nothing in front of JSON. */
export function showingLife<Result>(response: ServerResponse, work: Promise<Result>): Promise<Result> {
  const timer = setInterval(() => {
    if (!response.headersSent) response.writeHead(200, { 'Content-Type': JSON_TYPE })
    response.write(' ')
  }, SIGN_OF_LIFE_MS)
  return work.finally(() => clearInterval(timer))
}

export function refusal(error: unknown): Reply {
  if (!(error instanceof Refusal)) {
    const message = error instanceof Error ? error.message : String(error)
    return { status: 500, body: { error: { code: 'internal', message } } }
  }
  const { code, message, details } = error
  const status = statusOf(error)
  return {
    status,
    body: { error: { code, message, ...details } },
    ...(status === 401 && { headers: { 'WWW-Authenticate': 'Bearer' } }),
  }
}

/** Fires when the client leaves before it has its whole answer. */
export function leaveSignal(response: ServerResponse): AbortSignal {
  const left = new AbortController()
  response.once('close', () => {
    if (!response.writableFinished) left.abort()
  })
  return left.signal
}

export function readBody(request: IncomingMessage, response: ServerResponse): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let size = 0
    const take = (chunk: Buffer) => {
      size += chunk.length
      if (size <= MAX_BODY_BYTES) {
        chunks.push(chunk)
        return
      }
      request.off('data', take).pause()
      // The rest of the body would be taken for the next request.
      response.setHeader('Connection', 'close')
      reject(new Refusal('too_large', 'Request body is limited to 1 MB'))
    }
    request
      .on('data', take)
      .once('end', () => resolve(Buffer.concat(chunks).toString()))
      .once('error', reject)
  })
}
