/*
 * Sends raw HTTP over plain sockets to a real server guarded by Strangers, so that a test decides
 * exactly which bytes arrive together. The server notes each request, asks whether to listen to
 * it, then refuses it or lets it in. The tests judge by what was noted, what text came back and
 * whether the connection ended.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../test/eventually'
import { Strangers } from './strangers'

/** A server that lets in whoever names the word, and refuses the others as soon as they ask. */
async function serve() {
  const strangers = new Strangers()
  const seen: IncomingMessage[] = []
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    // Noted before the check, so requests that are turned away there count too.
    seen.push(request)
    if (!strangers.asks(request, response)) return
    if (request.headers.authorization !== 'word') return void response.writeHead(401).end('refused')
    // Has to come before the body is read and the answer is sent: it drops the closing header that
    // a long body had set, so the connection lasts.
    strangers.letIn(request.socket)
    let length = 0
    for await (const part of request) length += part.length
    response.end(`${length} bytes`)
  }
  const server = createServer((request, response) => void answer(request, response))
  strangers.watch(server)
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    // Closing the server alone would leave open connections as they are.
    server.closeAllConnections()
    server.close()
  })
  const open = () => {
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1').on('error', () => {})
    const heard = { text: '', hasEnded: false, write: (text: string) => socket.write(text) }
    socket.on('data', data => {
      heard.text += data
    })
    socket.on('close', () => {
      heard.hasEnded = true
    })
    return heard
  }
  return { seen, open }
}

const ask = (headers: string, body = '') => `POST / HTTP/1.1\r\nHost: a\r\n${headers}\r\n\r\n${body}`
/**
 * Below the 4096 bytes from which a refusal also ends the connection.
 */
const LENGTH = 'Content-Length: 2000'

test('of what strangers send at once, little is taken in', async () => {
  const { seen, open } = await serve()
  const hasty = Array.from({ length: 20 }, open)
  for (const one of hasty) one.write(ask('Content-Length: 0').repeat(1000))
  await eventually(() => expect(hasty.every(({ hasEnded }) => hasEnded)).toBe(true))
  // Such a request is 47 bytes long, so a bite of 512 bytes holds ten whole ones. The second
  // already finds the first unanswered, and the connection is destroyed.
  expect(seen.length / hasty.length).toBeLessThan(20)

  const chopped = open()
  // A chunked body names no length and counts as long, whatever its size.
  chopped.write(ask('Transfer-Encoding: chunked', '1\r\nx\r\n'.repeat(10_000)))
  await eventually(() => expect(chopped.text).toContain('refused'))
  // The connection ends, with most of the body unread.
  await eventually(() => expect(chopped.hasEnded).toBe(true))
  expect(seen.at(-1)!.complete).toBe(false)
})

test('whoever was refused may ask again over the same connection, and is heard in full once let in', async () => {
  const { open } = await serve()
  const client = open()
  client.write(ask(LENGTH, 'x'.repeat(2000)))
  await eventually(() => expect(client.text).toContain('refused'))
  // Fifty thousand chunks of three bytes make the 150000 bytes that are answered.
  client.write(
    ask(`Authorization: word\r\nTransfer-Encoding: chunked`, `${'3\r\nabc\r\n'.repeat(50_000)}0\r\n\r\n`),
  )
  await eventually(() => expect(client.text).toContain('150000 bytes'))
  // Having been let in once doesn't carry over: this request names no word and is refused, but its
  // body is short, so the connection stays.
  client.write(ask(LENGTH, 'x'.repeat(2000)))
  await eventually(() => expect(client.text.match(/refused/g)).toHaveLength(2))
  expect(client.hasEnded).toBe(false)
})
