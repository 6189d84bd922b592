import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { type JsonRecord, parseRecord } from '../../disk/json-record'
import { gently } from '../../disk/steps'

export const MAX_JSON_BYTES = 256 * 1024
const GZIP_FROM_BYTES = 8192
const GZIP_LEVEL = 4
/** Longer lists are written out in several turns of the event loop. */
const STEP_CHARACTERS = 256 * 1024

const compress = promisify(gzip)

/** What a request is answered with, as JSON. */
export interface Reply {
  status: number
  body: object
  headers?: Readonly<Record<string, string>>
}

export const failure = (status: number, error: string, message?: string): Reply => ({
  status,
  body: { error, ...(message !== undefined && { message }) },
})

export const REVOKED_MESSAGE = 'This device was disconnected from the Mac.'
export const REVOKED: Reply = {
  status: 401,
  body: { status: 'rejected', reason: 'revoked', error: 'revoked', message: REVOKED_MESSAGE },
}
export const UNKNOWN_SESSION = failure(404, 'unknown_session')
export const NOT_FOUND = failure(404, 'not_found')

/** Answers in the background what takes long to write out. `mayHave` is asked last; who may not have it, hears so. */
export async function send(
  response: ServerResponse,
  { status, body, headers = {} }: Reply,
  mayHave: () => boolean = () => true,
): Promise<void> {
  const text = Buffer.from(await toJson(body))
  const isZipped = text.length >= GZIP_FROM_BYTES && acceptsGzip(response.req)
  const content = isZipped ? await compress(text, { level: GZIP_LEVEL }) : text
  if (!mayHave()) return send(response, REVOKED)
  if (response.headersSent || response.destroyed) return
  response.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Length': content.length,
    ...(isZipped && { 'Content-Encoding': 'gzip', Vary: 'Accept-Encoding' }),
    ...headers,
  })
  response.end(content)
}

export const acceptsGzip = ({ headers }: IncomingMessage) =>
  /\bgzip\b/i.test(String(headers['accept-encoding'] ?? ''))

/** As `JSON.stringify`, with its long lists item by item, so that a whole conversation holds nobody up. */
async function toJson(body: object): Promise<string> {
  const fields: string[] = []
  for (const [name, value] of Object.entries(body)) {
    if (value === undefined) continue
    const text = Array.isArray(value) ? await listToJson(value) : JSON.stringify(value)
    fields.push(`${JSON.stringify(name)}:${text}`)
  }
  return `{${fields.join(',')}}`
}

async function listToJson(list: readonly unknown[]): Promise<string> {
  const parts: string[] = []
  for await (const part of gently(partsOf(list))) parts.push(part)
  return `[${parts.join(',')}]`
}

function* partsOf(list: readonly unknown[]): Generator<string> {
  let part: string[] = []
  let length = 0
  for (const item of list) {
    const text = JSON.stringify(item)
    part.push(text)
    length += text.length
    if (length < STEP_CHARACTERS) continue
    yield part.join(',')
    part = []
    length = 0
  }
  if (part.length > 0) yield part.join(',')
}

/** The whole body; null when it is longer than that, or was cut off. What is too long is read to its end, unseen. */
export function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  return new Promise(resolve => {
    const chunks: Buffer[] = []
    let size = 0
    const take = (chunk: Buffer) => {
      size += chunk.length
      if (size <= limit) {
        chunks.push(chunk)
        return
      }
      request.off('data', take).resume()
      resolve(null)
    }
    request
      .on('data', take)
      .once('end', () => resolve(Buffer.concat(chunks)))
      .on('error', () => resolve(null))
      .once('close', () => resolve(null))
  })
}

/** The JSON object in the body; null when there is none. */
export async function readJson(request: IncomingMessage, limit = MAX_JSON_BYTES): Promise<JsonRecord | null> {
  const body = await readBody(request, limit)
  return body && parseRecord(body.toString())
}

export const header = ({ headersDistinct }: IncomingMessage, name: string): string | null =>
  headersDistinct[name]?.[0] ?? null

export function readCookie(cookies: string | undefined, name: string): string | null {
  for (const cookie of (cookies ?? '').split(';')) {
    const [key = '', ...value] = cookie.trim().split('=')
    if (key === name) return value.join('=')
  }
  return null
}
