import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { PHONE_CLOCK_HEADER } from '../../../shared/phone/api'
import { COMPUTER_WORD } from '../../computer-word'
import { type JsonRecord, parseRecord } from '../../disk/json-record'
import { gently } from '../../disk/steps'

export const MAX_JSON_BYTES = 256 * 1024
const GZIP_FROM_BYTES = 8192
const GZIP_LEVEL = 4
const PIECE_LENGTH = 128 * 1024
const CHUNKS_TOGETHER = 64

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

export const REVOKED_MESSAGE = `This device was disconnected from the ${COMPUTER_WORD}.`
export const REVOKED: Reply = {
  status: 401,
  body: { status: 'rejected', reason: 'revoked', error: 'revoked', message: REVOKED_MESSAGE },
}
/** Whoever asked has gone on since. */
export const TOO_LATE = notDone('late', `This reached the ${COMPUTER_WORD} too late, so nothing was done.`)
/** It was asked for before, and nobody knows any more what came of it. */
export const MAY_HAVE_ARRIVED_MESSAGE = 'Look whether your message arrived before you send it again.'
export const MAY_HAVE_ARRIVED = notDone('unknown_outcome', MAY_HAVE_ARRIVED_MESSAGE)
export const UNKNOWN_SESSION = failure(404, 'unknown_session')
export const NOT_FOUND = failure(404, 'not_found')

function notDone(error: string, message: string): Reply {
  return { status: 409, body: { status: 'rejected', reason: 'failed', error, message } }
}

/** Writes long answers out in the background. `mayHave` is asked last; who may not have it, hears so. */
export async function send(
  response: ServerResponse,
  { status, body, headers = {} }: Reply,
  mayHave: () => boolean = () => true,
): Promise<void> {
  const pieces: string[] = []
  for await (const piece of gently(jsonPieces(body))) pieces.push(piece)
  if (!mayHave()) return send(response, REVOKED)
  if (response.headersSent || response.destroyed) return
  const isLong = pieces.length > 1 || Buffer.byteLength(pieces[0]!) >= GZIP_FROM_BYTES
  const isZipped = isLong && acceptsGzip(response.req)
  response.writeHead(status, {
    'Content-Type': 'application/json; charset=utf-8',
    'Cache-Control': 'no-store',
    [PHONE_CLOCK_HEADER]: Date.now(),
    ...(isZipped && { 'Content-Encoding': 'gzip', Vary: 'Accept-Encoding' }),
    ...headers,
  })
  if (!isLong) return void response.end(pieces[0])
  const bytes = Readable.from(pieces, { objectMode: false })
  // The phone may go before it has everything.
  await (isZipped
    ? pipeline(bytes, createGzip({ level: GZIP_LEVEL }), response)
    : pipeline(bytes, response)
  ).catch(() => response.destroy())
}

export const acceptsGzip = ({ headers }: IncomingMessage) =>
  /\bgzip\b/i.test(String(headers['accept-encoding'] ?? ''))

/** As `JSON.stringify`, in pieces: a whole conversation or a picture at once would hold everybody up. */
function* jsonPieces(body: object): Generator<string> {
  let piece = ''
  for (const part of jsonParts(body)) {
    piece += part
    if (piece.length < PIECE_LENGTH) continue
    yield piece
    piece = ''
  }
  yield piece
}

function* jsonParts(body: object): Generator<string> {
  let before = '{'
  for (const [name, value] of Object.entries(body)) {
    if (value === undefined) continue
    yield `${before}${JSON.stringify(name)}:`
    before = ','
    if (Array.isArray(value)) {
      yield '['
      for (const [index, item] of value.entries()) yield (index > 0 ? ',' : '') + JSON.stringify(item)
      yield ']'
    } else if (typeof value === 'string' && value.length > PIECE_LENGTH) {
      yield '"'
      for (let start = 0; start < value.length; start += PIECE_LENGTH) {
        yield JSON.stringify(value.slice(start, start + PIECE_LENGTH)).slice(1, -1)
      }
      yield '"'
    } else yield JSON.stringify(value)
  }
  yield before === '{' ? '{}' : '}'
}

/** The line broke within a request. Nobody waits for an answer, and what did arrive says nothing. */
export class CutOff extends Error {}

/** The whole body; null when it is longer than that. What is too long is read to its end, unseen. */
export function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const cutOff = () => reject(new CutOff())
    const chunks: Buffer[] = []
    let recent: Buffer[] = []
    let size = 0
    const take = (chunk: Buffer) => {
      size += chunk.length
      if (size <= limit) {
        // Chunks may be of a byte each, which takes a thousand times the room.
        if (recent.push(chunk) < CHUNKS_TOGETHER) return
        chunks.push(Buffer.concat(recent))
        recent = []
        return
      }
      request.off('data', take).resume()
      resolve(null)
    }
    request
      .on('data', take)
      .once('end', () => resolve(Buffer.concat([...chunks, ...recent])))
      .on('error', cutOff)
      .once('close', cutOff)
  })
}

/** The JSON object in the body; null when there is none. */
export async function readJson(request: IncomingMessage, limit = MAX_JSON_BYTES): Promise<JsonRecord | null> {
  const body = await readBody(request, limit)
  return body && parseRecord(body.toString())
}

export const header = ({ headersDistinct }: IncomingMessage, name: string): string | null =>
  headersDistinct[name]?.[0] ?? null

/** All cookies of that name: pages on other ports of the same computer can add some, which may come first. */
export function readCookies(cookies: string | undefined, name: string): string[] {
  return (cookies ?? '').split(';').flatMap(cookie => {
    const [key = '', ...value] = cookie.trim().split('=')
    return key === name ? [value.join('=')] : []
  })
}
